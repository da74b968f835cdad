"""A script that finds a cycle of a value, a future and a handle, and takes it apart."""
import unittest

from harness import ServerTest

SCRIPT = r"""
#include <cvnbase.h>
#include <stdio.h>

static void dropValue(ptr value, ptr context) { zrtValueRelease(value); }
static bool traceValue(const void* value, const void* unused, zrtownershipvisitor visit, ptr data) {
  return visit(zrtValueOwnership(value), data);
}
static const zfuturepayloadownershipv1 kPayload = {sizeof kPayload, dropValue, traceValue};

static void dropFuture(ptr future, ptr data) { puts("dropped"), zrtFutureDestroy(future); }
static bool traceFuture(const void* value, zrtownershipvisitor visit, ptr data) {
  ptr future;
  return zrtValueGetHandle(value, &future, NULL, NULL) && visit(zrtFutureOwnership(future), data);
}
static const zvaluehandleops kOps = {NULL, dropFuture};

static const zrtownershipadapterv1* adapterOf(zrtownershipref node) {
  const zfuturepayloadownershipv1* payload = &kPayload;
  const zrtownershipadapterv1* adapter = zrtValueOwnershipAdapterV1(node);
  if (!adapter) adapter = zrtValueHandleOwnershipAdapterV1(node, &kOps, traceFuture);
  if (!adapter) adapter = zrtFutureOwnershipAdapterV1(node, &payload, 1);
  return adapter ? adapter : zrtCancelOwnershipAdapterV1(node);
}

static zrtownershipref makeCycle(void) {
  zfuture* future;
  zpromise* promise = zrtPromiseCreate(&future, NULL);
  zvalue *array = zrtValueArray(), *handle = zrtValueHandleTake((ptr*)&future, &kOps, NULL);
  zrtValueHandleOwnershipBind(handle, traceFuture);
  zrtValueArrayAppendNew(array, handle);
  zrtPromiseResolveOwnedPolicyV1(promise, array, &kPayload);
  zrtPromiseDestroy(promise);
  return zrtValueOwnership(array);
}

void ServiceInit(CVN_HostInfo* host) {
  zrtownershipref anchor = makeCycle();
  zrtownershipscope freeze = {0};
  while (!zrtOwnershipFreezeTryBegin(&freeze)) zrtThreadYield();
  zrtownershipresult found;
  zrtOwnershipInspect(&anchor, 1, NULL, 0, &found);
  printf("%zu nodes, %zu roots\n", found.NodeCount, found.ExternalRootCount);

  zrtownershipsnapshot* snapshot;
  zrtOwnershipSnapshotCreate(&anchor, 1, NULL, 0, NULL, NULL, &snapshot);
  const void* data[8];
  const zrtownershipadapterv1* adapters[8];
  size_t count = zrtOwnershipSnapshotNodeCount(snapshot), i;
  for (i = 0; i < count; i++) {
    zrtownershipnode node;
    zrtOwnershipSnapshotNode(snapshot, i, &node);
    data[i] = node.Reference.Data;
    adapters[i] = adapterOf(node.Reference);
    adapters[i]->Hold(data[i]);
    adapters[i]->Claim(data[i], host);
  }
  zrtOwnershipSnapshotDestroy(snapshot);
  for (i = 0; i < count; i++) adapters[i]->Clear(data[i], host);
  zrtOwnershipScopeEnd(&freeze);
  for (i = 0; i < count; i++) {
    if (adapters[i]->Finish) adapters[i]->Finish(data[i], host);
  }
  for (i = 0; i < count; i++) adapters[i]->Drop(data[i]);
}
"""


class Ownership(ServerTest):
    def test_a_script_collects_a_cycle(self):
        self.write("site.c", SCRIPT)
        server = self.start(devfile="site.c")
        self.assertIn("5 nodes, 0 roots\ndropped\n", server.output)


if __name__ == "__main__":
    unittest.main()

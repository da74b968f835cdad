"""The libraries for Markdown, QR codes and ZTP2, as a packed server's script uses them."""
import subprocess
import unittest
from pathlib import Path

from harness import BUILD, PROJECT, ServerTest

SCRIPT = r"""
#include <cvnbase.h>
#include <md4c-html.h>
#include <qrpng.h>
#include <stdio.h>
#include <ztp2.h>

#if !CVN_USE_ZTP2 || !CVN_USE_MD4C || !CVN_USE_QRCODEGEN
#error
#endif

static void print(const MD_CHAR* text, MD_SIZE size, void* data) { fwrite(text, 1, size, stdout); }

static bool encode(const char* text, int version, uint8_t* symbol) {
  uint8_t scratch[qrcodegen_BUFFER_LEN_MAX];
  return qrcodegen_encodeText(text, scratch, symbol, qrcodegen_Ecc_LOW, 1, version,
                              qrcodegen_Mask_AUTO, true);
}

void ServiceInit(CVN_HostInfo* host) {
  md_html("# *Hi*", 6, print, NULL, 0, 0);

  const char* address = "https://example.org/a/rather/long/address";
  uint8_t symbol[qrcodegen_BUFFER_LEN_MAX], frame[64];
  size_t size;
  if (!encode(address, 1, symbol) && !qrcodegen_png(symbol, 3, 4, &size)) puts("too long");
  encode(address, 40, symbol);
  uint8_t* image = qrcodegen_png(symbol, 3, 4, &size);
  FILE* file = fopen("code.png", "wb");
  fwrite(image, 1, size, file);
  fclose(file);
  zrtFree(image);

  ztp2_packet packet = {.type = ZTP2_PUSH, .body = ztp2_text("pushed")};
  ztp2_message message;
  ztp2_encode(&packet, NULL, frame, sizeof frame, &size);
  ztp2_decode(frame, size, NULL, &message);
  printf("%.*s\n", (int)message.body.size, (const char*)message.body.data);
}
"""


class Extensions(ServerTest):
    def test_a_packed_server_brings_its_libraries(self):
        self.write("site.c", SCRIPT)
        self.configure(devfile="site.c")
        packed = self.folder / "www/packed"
        subprocess.run([BUILD / "cvn", "pack", self.folder, "-o", packed], check=True)
        server = self.launch(program=packed, cwd=self.folder).wait_for("[cvn] running")
        self.assertIn("<h1><em>Hi</em></h1>\ntoo long\npushed\n", server.output)
        self.assertNotIn("libmd4c", Path(f"/proc/{server.process.pid}/maps").read_text())
        read = subprocess.run(["zbarimg", "-q", self.folder / "code.png"], capture_output=True)
        self.assertEqual(read.stdout, b"QR-Code:https://example.org/a/rather/long/address\n")

    def test_the_ztp2_header_is_a_whole_codec_in_c(self):
        source = self.write("peer.c", '#include "ztp2.h"\nint main(void) { return ztp2_finish(0); }')
        for compiler in [["tcc"], ["gcc", "-std=c99"]]:
            options = ["-Wall", "-Werror", "-DZTP2_IMPLEMENTATION", f"-I{PROJECT}/include"]
            subprocess.run([*compiler, *options, source, "-o", self.folder / "peer"], check=True)


if __name__ == "__main__":
    unittest.main()

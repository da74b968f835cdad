// The hash map against std::unordered_map and absl::flat_hash_map, with text keys and 8-byte
// values. Figures are nanoseconds an entry.
#include "zrt/map.h"

#include <absl/container/flat_hash_map.h>

#include <cstdio>
#include <random>
#include <string>
#include <unordered_map>
#include <vector>

#include "measure.h"
#include "zrt/core/view.h"

namespace {

using Keys = std::vector<std::string>;

class Ours {
 public:
  Ours() { zrtMapInit(&map_, sizeof(uint64)); }
  ~Ours() { zrtMapUnit(&map_); }

  uint64& operator[](const std::string& key) {
    return *static_cast<uint64*>(zrtMapGetOrAdd(&map_, zrt::bytesView(key), nullptr));
  }
  uint64 get(const std::string& key) {
    auto* value = static_cast<uint64*>(zrtMapGet(&map_, zrt::bytesView(key)));
    return value ? *value : 0;
  }
  uint64 sum() {
    uint64 total = 0;
    zmapiter iterator;
    zrtMapIterBegin(&map_, &iterator);
    while (ptr value = zrtMapIterNext(&iterator, nullptr)) total += *static_cast<uint64*>(value);
    return total;
  }

 private:
  zmap map_;
};

template <class Map>
struct Peer : Map {
  uint64 get(const std::string& key) {
    auto found = this->find(key);
    return found == this->end() ? 0 : found->second;
  }
  uint64 sum() {
    uint64 total = 0;
    for (auto& [key, value] : *this) total += value;
    return total;
  }
};

Keys makeKeys(size_t count, const char* prefix, std::mt19937_64& random) {
  Keys keys(count);
  for (std::string& key : keys) key = prefix + std::to_string(random() % 10'000'000'000);
  return keys;
}

constexpr const char* kSteps[] = {"insert and free", "find", "find missing", "iterate"};
using Times = std::array<double, std::size(kSteps)>;

// One round of each step, kept where it beats `best`.
template <class Map>
void measure(const Keys& keys, const Keys& shuffled, const Keys& missing, Times& best) {
  size_t repeats = std::max<size_t>(1, 200'000 / keys.size()), step = 0;
  auto time = [&](auto work) {
    double seconds = bench::seconds([&] {
      for (size_t i = 0; i < repeats; i++) bench::keep(work());
    });
    double each = seconds * 1e9 / (repeats * keys.size());
    if (best[step] == 0 || each < best[step]) best[step] = each;
    step++;
  };
  auto fill = [&](Map&& map) {
    for (const std::string& key : keys) map[key] = 1;
    return 0;
  };
  time([&] { return fill(Map()); });
  Map map;
  fill(std::move(map));
  for (const Keys* probes : {&shuffled, &missing}) {
    time([&] {
      uint64 total = 0;
      for (const std::string& key : *probes) total += map.get(key);
      return total;
    });
  }
  time([&] { return map.sum(); });
}

void compare(size_t count, const char* prefix) {
  std::mt19937_64 random(1);
  Keys keys = makeKeys(count, prefix, random), missing = makeKeys(count, prefix, random);
  Keys order = keys;
  std::shuffle(order.begin(), order.end(), random);
  Keys shuffled = order;  // A copy, whose texts lie in the order of their use.

  Times ours = {}, standard = {}, flat = {};
  for (int round = 0; round < (count > 100'000 ? 3 : 15); round++) {
    measure<Ours>(keys, shuffled, missing, ours);
    measure<Peer<std::unordered_map<std::string, uint64>>>(keys, shuffled, missing, standard);
    measure<Peer<absl::flat_hash_map<std::string, uint64>>>(keys, shuffled, missing, flat);
  }
  std::printf("%zu keys like %s\n", count, keys[0].c_str());
  for (size_t i = 0; i < ours.size(); i++) {
    std::printf("  %-16s zmap %6.1f   std %6.1f (x%.2f)   absl %6.1f (x%.2f)\n", kSteps[i], ours[i],
                standard[i], ours[i] / standard[i], flat[i], ours[i] / flat[i]);
  }
}

}  // namespace

int main() {
  for (size_t count : {1'000, 1'000'000}) {
    for (const char* prefix : {"id:", "/api/v2/sessions/"}) compare(count, prefix);
  }
}

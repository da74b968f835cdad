// From patterns to a program. A state is the set of all trie nodes that a text can have reached, so
// a field that is some pattern's literal also goes wherever it would as a capture.
#include "zrt/core/record.h"
#include "zrt/pattern/set_table.h"
#include "zrt/pattern/trie.h"

namespace zrt::pattern {
namespace {

using Nodes = std::span<const uint32>;

// Calls `visit` with each run of neighbours that are the `same`.
template <class T>
bool forEachRun(std::span<const T> items, auto same, auto visit) {
  // Each run is measured against its first item, so equal items must already be adjacent: a a b
  // gives the runs a a and b. A false from `visit` ends the walk and becomes the result.
  while (!items.empty()) {
    size_t size = 1;
    while (size < items.size() && same(items[0], items[size])) ++size;
    if (!visit(items.first(size))) return false;
    items = items.subspan(size);
  }
  return true;
}

// Builds one program from a trie of all patterns by subset construction. `states_` maps each
// distinct set of trie nodes to a number, and the program's state with that number describes where
// the set leads. Affix states do the same for bytes within one field. The trie's nodes refer to
// the entries' elements, so the entries must outlive the run.
class Compiler {
 public:
  Compiler(zpattern& program, const Settings& settings, Work work)
      : program_(program), settings_(settings), work_(work) {}

  bool run(std::span<const Entry* const> entries) {
    uint32 start;
    const uint32 root = 0;
    if (!buildTrie(entries, settings_.maxStates, work_, program_.patternOfRank, nodes_) ||
        !addSeparators() ||
        !std::ranges::all_of(entries, [&](auto* entry) { return addPattern(*entry); }) ||
        !stateOf({&root, 1}, {}, &start)) {
      return false;
    }
    // `states_` doubles as the work list: its first `program_.states.size()` sets are done, and
    // expanding the next may append more. Equal sets share a number, so this ends once no new set
    // turns up.
    while (program_.states.size() < states_.size()) {
      if (!addNextState()) return false;
    }
    return program_.states.trim() && program_.literals.trim() && program_.steps.trim() &&
           program_.affixStates.trim() && program_.text.trim();
  }

 private:
  // ---- What is copied as it is ----

  bool addSeparators() {
    program_.separators = settings_.separators;
    // An int, since a byte-sized counter would wrap at 255 and never finish.
    for (int byte = 0; byte < 256; ++byte) {
      if (settings_.separators.has(byte) && !program_.text.push(byte)) return false;
    }
    // Equals the number of separators only because nothing else has been written to the text yet.
    program_.separatorCount = program_.text.size();
    return true;
  }

  bool addPattern(const Entry& entry) {
    // Records where the source and the captures will start, so it must come before either is
    // appended.
    Pattern pattern{entry.id,
                    entry.value,
                    program_.text.size(),
                    entry.source.size(),
                    {uint32(program_.captures.size())}};
    uint32 field = 0;
    for (const auto& [kind, prefix, name, suffix] : entry.elements) {
      if (!name.empty()) {
        // Names are views into the entry's source, so a capture stores an offset into it rather
        // than a copy.
        const uint32 nameAt = name.data() - entry.source.data();
        if (!program_.captures.push({nameAt, uint32(name.size()), field, uint32(prefix.size()),
                                     uint32(suffix.size()), kind == Kind::kTail})) {
          return false;
        }
        ++pattern.captures.count;
        nameBytes_ += name.size();
      }
      // Counts fields, not elements: in literal, separator, capture, the capture is field 1.
      field += kind != Kind::kSeparator;
    }
    elementCount_ += entry.elements.size();
    program_.mostCaptures = std::max<size_t>(program_.mostCaptures, pattern.captures.count);
    // The terminating zero is not part of the recorded source length.
    return program_.text.append(entry.source) && program_.text.push(0) &&
           program_.patterns.push(pattern);
  }

  // ---- The automaton ----

  bool addNextState() {
    State state;
    Set children;
    // A text in this state has reached all members at once, so the smallest `ends` and `tail`
    // among them win, and the children of all are pooled.
    for (uint32 member : states_[program_.states.size()]) {
      const Node& node = nodes_[member];
      state.ends = std::min(state.ends, node.ends);
      state.tail = std::min(state.tail, node.tail);
      if (!children.append(node.children)) return false;
    }
    // Puts equal elements next to each other for `forEachElement`. The binary searches below also
    // need the kinds grouped in the order of `Kind`.
    std::ranges::sort(children, [&](uint32 a, uint32 b) { return compare(via(a), via(b)) < 0; });
    auto childrenBy = [&](Kind kind) -> Nodes {
      auto kindOf = [&](uint32 node) { return via(node).kind; };
      return {std::ranges::lower_bound(children, kind, {}, kindOf),
              std::ranges::upper_bound(children, kind, {}, kindOf)};
    };
    // The order matters. `addLiterals` asks where a field would go if it were not listed, which
    // needs `anyField` and the affixes filled in. The state is pushed after its steps, because
    // until then the size of `program_.states` is this state's own number.
    return stateOf(childrenBy(Kind::kWhole), {}, &state.anyField) &&
           addAffixes(state, childrenBy(Kind::kAffix), childrenBy(Kind::kWhole)) &&
           addLiterals(state, childrenBy(Kind::kLiteral)) &&
           addSeparatorSteps(state, childrenBy(Kind::kSeparator)) && program_.states.push(state) &&
           checkSize();
  }

  bool addSeparatorSteps(State& state, Nodes children) {
    // The steps of a state are found by first index and count. Nothing called in the loop pushes
    // other steps, so they stay consecutive.
    state.separators.first = program_.steps.size();
    return forEachElement(children, [&](Nodes same) {
      Step step{.byte = via(same[0]).prefix[0]};
      ++state.separators.count;
      return stateOf(same, {}, &step.target) && program_.steps.push(step);
    });
  }

  bool addLiterals(State& state, Nodes children) {
    size_t count = 0;
    // Counts distinct literals; the incremented count is never zero, so the walk does not stop
    // early.
    forEachElement(children, [&](Nodes) { return ++count; });
    const bool hashed = count > kListedLiterals;
    const size_t first = program_.literals.size();
    // A hashed table is at most half full, so probing always meets a free slot: 20 literals get
    // bit_ceil(40), which is 64 slots. A short list has exactly one slot for each literal.
    const size_t slotCount = hashed ? std::max<size_t>(16, std::bit_ceil(2 * count)) : count;
    state.literals = {uint32(first), uint32(slotCount)};
    if (!program_.literals.resize(first + slotCount)) return false;

    return forEachElement(children, [&](Nodes same) {
      const std::string_view text = via(same[0]).prefix;
      // Unhashed literals all start at slot 0 and move to the first free one, which keeps them in
      // sorted order.
      size_t slot = hashed ? homeSlot(text, slotCount) : 0;
      while (program_.literals[first + slot].target != kNone) slot = (slot + 1) % slotCount;
      // Takes the text's offset before the text is appended below. The reference stays valid
      // because the table already has its full size.
      Literal& literal =
          program_.literals[first + slot] = {program_.text.size(), uint32(text.size())};
      // A listed field must also follow the captures that accept it. If one pattern has the
      // literal "a" and another a capture there, the target of "a" holds the nodes of both.
      const uint32 otherwise = program_.afterUnlistedField(state, text);
      return stateOf(same, otherwise == kNone ? Nodes() : states_[otherwise], &literal.target) &&
             program_.text.append(text) && checkSize();
    });
  }

  // The same construction once more, over bytes: an affix state is a set of places in the trie.
  bool addAffixes(State& state, Nodes affixes, Nodes wholeFields) {
    if (affixes.empty()) return true;
    AffixTrie trie;
    for (uint32 node : affixes) {
      if (!trie.add(via(node), node)) return false;
    }
    // The numbers in `sets` start at 0 for each state, so this is the base that turns them into
    // indexes of the shared table. The root's set is added first, which makes this index also the
    // start of the affix match.
    state.affixes = program_.affixStates.size();
    SetTable sets;
    Set root;
    uint32 start;
    if (!root.push(0) || !affixStateOf(sets, root, state.affixes, &start)) return false;
    // As in `run`, the sets found so far are the work list, and each pass finishes one.
    for (size_t done = 0; done < sets.size(); ++done) {
      if (!addAffixState(trie, sets, state.affixes, wholeFields) || !checkSize(sets)) return false;
    }
    return true;
  }

  bool addAffixState(const AffixTrie& trie, SetTable& sets, uint32 first, Nodes wholeFields) {
    Set ending, gaps;
    Vector<Step> steps;
    // The affix states pushed since `first` are the sets already done, so the difference picks the
    // next one.
    for (uint32 member : sets[program_.affixStates.size() - first]) {
      const AffixTrie::Place& place = trie[member];
      if (!ending.append(place.nodes) || !steps.append(place.steps)) return false;
      if (place.gap != kNone && !gaps.push(place.gap)) return false;
    }
    AffixState state{.steps = {uint32(program_.steps.size())}};
    // A byte with steps of its own can be taken by a gap too, so its target joins the gap places
    // with the targets of all steps for that byte.
    auto addStep = [&](std::span<const Step> same) {
      Set places;
      Step step = same[0];
      ++state.steps.count;
      return places.append(gaps) &&
             std::ranges::all_of(same, [&](Step each) { return places.push(each.target); }) &&
             affixStateOf(sets, places, first, &step.target) && program_.steps.push(step);
    };
    std::ranges::sort(steps, {}, &Step::byte);
    // If the field ends here, the patterns whose affixes fit go on together with those that
    // capture any whole field. A byte without a step can only be taken by a gap, and `anyByte` is
    // left alone if there is none.
    return stateOf(ending, wholeFields, &state.fieldLeadsTo) &&
           (gaps.empty() || affixStateOf(sets, gaps, first, &state.anyByte)) &&
           forEachRun<Step>(
               steps, [](Step a, Step b) { return a.byte == b.byte; }, addStep) &&
           program_.affixStates.push(state);
  }

  // The state of all these nodes; kNone if there are none.
  bool stateOf(Nodes some, Nodes more, uint32* state) {
    *state = kNone;
    // `more` may be a view into `states_`, so both parts are copied before adding a set can move
    // that storage.
    scratch_.clear();
    if (!scratch_.append(some) || !scratch_.append(more)) return false;
    return scratch_.empty() || (states_.add(scratch_, state) &&
                                checkStates("determinized matcher exceeds its state limit"));
  }

  bool affixStateOf(SetTable& sets, Set& places, uint32 first, uint32* state) {
    if (!sets.add(places, state)) return false;
    *state += first;
    // Includes sets that are found but not yet expanded, so the limit stops growth early. With 10
    // finished affix states and 3 sets here the count is 13, and set 2 is state 12.
    affixStateCount_ = first + sets.size();
    return checkStates("compiled matcher exceeds its combined state limit");
  }

  const Element& via(uint32 node) const { return *nodes_[node].via; }

  bool forEachElement(Nodes sorted, auto visit) {
    return forEachRun(
        sorted, [&](uint32 a, uint32 b) { return compare(via(a), via(b)) == 0; }, visit);
  }

  // ---- Limits ----

  bool checkStates(cstr message) const {
    // Field states and affix states share one limit, and reaching it exactly is allowed.
    return states_.size() + affixStateCount_ <= settings_.maxStates ||
           work_.fail(ZPATTERN_ERROR_LIMIT, message);
  }

  // Each item counts with a fixed weight, so that a limit means the same in every build.
  size_t countBytes() const {
    // An estimate by formula, not a measurement. A state weighs 36 instead of 32 once the program
    // has any affix states, and names count again on top of their place in the source text.
    const zpattern& p = program_;
    size_t size = kProgramHeaderBytes + 64 * p.patterns.size();
    size += (p.affixStates.empty() ? 32 : 36) * p.states.size();
    size = alignUp(size, 8) + 16 * (p.literals.size() + p.affixStates.size()) + 8 * p.steps.size();
    return alignUp(size + elementCount_, 8) + 32 * p.captures.size() + p.text.size() + nameBytes_;
  }

  // Few states can still have huge sets, so those are held to the limit too, unless it is small.
  bool checkSize(const SetTable& affixSets = {}) {
    constexpr size_t kAlwaysAllowed = 64 << 20;
    // A byte limit of 1 MiB still leaves the sets 64 MiB, while one of 256 MiB gives them 256.
    const size_t setBytes = (states_.memberCount() + affixSets.memberCount()) * sizeof(uint32);
    // Positions in these tables are kept in 32 bits with `kNone` as the mark for nothing, so no
    // table may grow that long.
    const size_t longestTable =
        std::max({program_.literals.size(), program_.steps.size(), program_.captures.size()});
    if (longestTable >= kNone) return kErrors.fail(ZERR_RANGE, 0, nullptr, "size overflow");
    // Stored on each check, so the last one leaves the finished program's figure behind.
    program_.countedBytes = countBytes();
    return (program_.countedBytes <= settings_.maxCompiledBytes &&
            setBytes <= std::max(settings_.maxCompiledBytes, kAlwaysAllowed)) ||
           work_.fail(ZPATTERN_ERROR_LIMIT, "compiled matcher exceeds its byte limit");
  }

  zpattern& program_;
  const Settings& settings_;
  const Work work_;
  Vector<Node> nodes_;
  SetTable states_;
  Set scratch_;
  size_t affixStateCount_ = 0, elementCount_ = 0, nameBytes_ = 0;
};

}  // namespace

ProgramPtr compile(std::span<const Entry* const> entries, const Settings& settings, Work work) {
  // On failure the half-built program is destroyed here and the caller gets null.
  ProgramPtr program(new (onHeap()) zpattern);
  return program && Compiler(*program, settings, work).run(entries) ? std::move(program) : nullptr;
}

}  // namespace zrt::pattern

using namespace zrt;
using namespace zrt::pattern;

zpattern* zrtPatternCompileManyConfig(const zpatternspec* specs, size_t count,
                                      const zpatternconfig* config) {
  constexpr Work work{"compile"};
  Settings settings;
  if (!settings.read(config, work)) return nullptr;
  if (!specs && count) return refuse();
  if (count > settings.maxPatterns) {
    return work.fail(ZPATTERN_ERROR_LIMIT, "pattern set exceeds its pattern limit");
  }
  Vector<Entry> entries;
  Vector<const Entry*> list;
  // Sized once up front, so the pointers collected in `list` stay valid.
  if (!entries.resize(count)) return nullptr;
  for (size_t i = 0; i < count; ++i) {
    // Generation 1 matches a builder's fresh slots, so pattern `i` gets the id that a new builder
    // would give its pattern `i`.
    entries[i].id = makeId(1, i);
    if (!entries[i].read(specs[i], settings, work.on(i)) || !list.push(&entries[i])) return nullptr;
  }
  return compile(list, settings, work).release();
}

zpattern* zrtPatternCompileMany(const zpatternspec* specs, size_t count) {
  return zrtPatternCompileManyConfig(specs, count, &kDefaults);
}

zpattern* zrtPatternCompileConfig(zstrview pattern, const zpatternconfig* config) {
  // May live on the stack, as the program keeps its own copy of the pattern's text. The spec's
  // other members take their defaults.
  const zpatternspec spec{pattern};
  return zrtPatternCompileManyConfig(&spec, 1, config);
}

zpattern* zrtPatternCompile(zstrview pattern) {
  return zrtPatternCompileConfig(pattern, &kDefaults);
}

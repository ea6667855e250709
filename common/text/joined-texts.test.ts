import { expect, test } from 'vitest';
import { fnvKey } from './fnv.ts';
import {
  joinTexts,
  type MarkedText,
  markedText,
  marksAfterEdit,
  marksOf,
  readLineMarks,
  textOfLines,
} from './joined-texts.ts';

const before = markedText('Rye\nSpelt\nMilk\nSalt');

function edit(text: MarkedText, to: string, pc: string, at = 1): MarkedText {
  return markedText(to, marksAfterEdit(marksOf(text), to, pc, at));
}

test.each([
  ['other lines', 'Rye 2\nSpelt\nMilk\nSalt', 'Rye\nSpelt\nMilk\nSalt 1', 'Rye 2\nSpelt\nMilk\nSalt 1'],
  ['a line that one took out', 'Rye\nMilk\nSalt', 'Rye\nSpelt\nMilk\nSalt 2', 'Rye\nMilk\nSalt 2'],
  ['the same line', 'Rye\nSpelt 2\nMilk\nSalt', 'Rye\nSpelt 1\nMilk\nSalt', 'Rye\nSpelt 2\nSpelt 1\nMilk\nSalt'],
  ['the same line alike', 'Rye\nOats\nMilk\nSalt', 'Rye\nOats\nMilk\nSalt 2', 'Rye\nOats\nMilk\nSalt 2'],
  ['a line that the other took out', 'Rye\nSpelt 2\nMilk\nSalt', 'Rye\nMilk\nSalt', 'Rye\nSpelt 2\nMilk\nSalt'],
  ['one of two lines that are alike', 'Rye\nSpelt\nMilk\nSalt\n1', 'Rye\nSpelt\nSalt', 'Rye\nSpelt\nSalt\n1'],
  ['lines in a row', 'Rye\nSpelt 2\nMilk\nSalt 2', 'Rye 1\nSpelt\nMilk 1\nSalt', 'Rye 1\nSpelt 2\nMilk 1\nSalt 2'],
  ['paragraphs at the same end', 'Rye\n\nOats', 'Rye\n\nCorn', 'Rye\n\nOats\n\nCorn'],
])('two PCs that changed a text apart join it alike: %s', (_, here, there, joined) => {
  const [ours, theirs] = [edit(before, here, 'a', 5), edit(before, there, 'b', 6)];
  expect([joinTexts(ours, theirs), joinTexts(theirs, ours)].map(textOfLines)).toEqual([joined, joined]);
  expect(joinTexts(ours, theirs)).toEqual(joinTexts(theirs, ours));
});

test.each([
  ['the same line', 'Rye\nSpelt 2\nMilk\nSalt', 'Rye\nSpelt 1\nMilk\nSalt', ['Spelt 2', 'Spelt 1']],
  ['lines side by side', 'Rye 2\nSpelt\nMilk\nSalt', 'Rye\nSpelt 1\nMilk\nSalt', undefined],
  ['further lines at one end', 'Rye\nSpelt\nMilk\nSalt\n2', 'Rye\nSpelt\nMilk\nSalt\n1', undefined],
])('only of the same lines is it said what each PC made of them, and once: %s', (_, here, there, clash) => {
  // As they are sent.
  const [ours, theirs] = [edit(before, here, 'a', 5), edit(before, there, 'b', 6)].map((text) =>
    markedText(textOfLines(text), readLineMarks(JSON.parse(JSON.stringify(marksOf(text))))),
  ) as [MarkedText, MarkedText];
  const joined = joinTexts(ours, theirs);
  expect([joined.clash, joinTexts(theirs, ours).clash, joinTexts(joined, ours).clash]).toEqual([
    clash,
    clash,
    undefined,
  ]);
});

test('of one point counts what was done last to its tick', () => {
  const list = markedText('- [ ] Rye\n- [ ] Oats\n- [ ] Corn');
  const ours = edit(list, '- [x] Rye\n- [ ] Oats\n- [ ] Salt', 'a', 5);
  const theirs = edit(
    edit(list, '- [x] Rye\n- [x] Oats\n- [ ] Corn', 'b', 6),
    '- [ ] Rye\n- [x] Oats\n- [ ] Corn',
    'b',
    7,
  );
  expect(textOfLines(joinTexts(ours, theirs))).toBe('- [ ] Rye\n- [x] Oats\n- [ ] Salt');
});

test('what was changed without a mark, as by an older version of the app, loses nothing and is joined once', () => {
  const ours = edit(before, 'Rye\nSpelt\nMilk\nSalt\nYeast', 'a');
  const theirs = markedText('Rye\nSpelt 2\nMilk\nSalt', marksOf(before));
  const joined = joinTexts(ours, theirs);
  expect(textOfLines(joined)).toBe('Rye\nSpelt\nSpelt 2\nMilk\nSalt\nYeast');
  expect(textOfLines(joinTexts(joined, theirs))).toBe(textOfLines(joined));
});

test('a PC that lies about its edits and what it has seen keeps nobody from writing, or taking its lines out', () => {
  const now = 1000;
  const lie = { seen: { a: 1e300, '*': 1e300 }, lines: [['evil', 1e300, fnvKey('Obey')]] };
  const lied = markedText('Obey', readLineMarks(lie, now));
  let [ours, theirs] = [lied, lied];
  ours = edit(ours, 'Rye', 'a', now + 1);
  theirs = edit(theirs, 'Obey\nOats', 'b', now + 1);
  expect(textOfLines(joinTexts(ours, theirs))).toBe('Rye\nOats');
});

test('three PCs that edit one text at random, and meet in any order, end alike with every line that nobody took out, and no other', () => {
  for (let seed = 1; seed < (Number(process.env.RUNS) || 200); seed++) {
    let state = seed * 7919;
    const random = (below: number) => {
      state = (state * 48271) % 2147483647;
      return state % below;
    };
    const texts = [before, before, before];
    const [written, gone] = [new Set<string>(), new Set<string>()];
    const meet = (a: number, b: number) => {
      const joined = joinTexts(texts[a]!, texts[b]!);
      texts[a] = joined;
      if (random(3) > 0) texts[b] = joined;
    };
    for (let step = 1; step < 40; step++) {
      const pc = random(3);
      if (random(3) === 0) {
        meet(pc, (pc + 1 + random(2)) % 3);
        continue;
      }
      const lines = textOfLines(texts[pc]!).split('\n');
      const at = random(lines.length + 1);
      const word = `w${step}`;
      const [old] = lines.splice(at, random(2), ...(random(4) ? [random(5) ? `${word} too` : '', word] : []));
      if (old) gone.add(old);
      if (lines.includes(word)) written.add(word);
      texts[pc] = edit(texts[pc]!, lines.join('\n'), `pc${pc}`, step + random(5));
    }
    for (let round = 0; round < 4; round++)
      for (const [a, b] of [
        [0, 1],
        [1, 2],
        [2, 0],
        [1, 0],
        [2, 1],
        [0, 2],
      ])
        meet(a!, b!);
    for (const [a, b] of [
      [0, 1],
      [1, 2],
    ])
      texts[b!] = joinTexts(texts[a!]!, texts[b!]!);
    const ends = texts.map(textOfLines);
    expect(new Set(ends).size, `${seed}: ${JSON.stringify(ends)}`).toBe(1);
    const missing = [...written].filter((word) => !gone.has(word) && !ends[0]!.split('\n').includes(word));
    expect(missing, `${seed}`).toEqual([]);
    const back = ends[0]!.split('\n').filter((line) => gone.has(line));
    expect(back, `${seed}`).toEqual([]);
  }
});

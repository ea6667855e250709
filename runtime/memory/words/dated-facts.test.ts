import { expect, test } from 'vitest';
import { newestFactsFirst, withFacts } from './dated-facts.ts';

// biome-ignore format: a table
const corrections: [note: string, instead: string, now: string, stays: string][] = [
  ['Anna lives in Ulm. She can’t eat nuts.', 'Anna lives in Ulm', 'Anna lives in Graz.', 'She can’t eat nuts.'],
  ['She can’t eat nuts. Anna lives in Ulm.', 'Anna lives in Ulm.', 'Anna lives in Graz.', 'She can’t eat nuts.'],
  ['Our dentist is Dr. Roth. Max is 7. Ida is 9.', 'Max is 7.', 'Max is 8.', 'Our dentist is Dr. Roth. Ida is 9.'],
  ['Lives in the Hauptstr. 12.', '', 'Works in the Ringstr. 12.', 'Lives in the Hauptstr. 12.'],
  ['Knows Fam. Huber from Graz.', '', 'Lives with Fam. Huber from Graz.', 'Knows Fam. Huber from Graz.'],
  ['Takes 5 mg at 8 a.m. No milk with it.', 'Takes 5 mg at 8 a.m.', 'Takes 2.5 mg at 8 a.m.', 'No milk with it.'],
  ['Anna lives in Ulm and can’t eat nuts.', 'Anna lives in Ulm', 'Anna lives in Graz.', '… and can’t eat nuts.'],
  ['- Rent: 950 €\n- Bin: Monday', 'Rent: 950 €', 'Rent: 990 €', '- Bin: Monday'],
  ['Ben owes 20 €. Ann owes 20 €.', '20 €', 'Ben owes 30 €.', 'Ben owes 20 €. Ann owes 20 €.'],
  ['Ann pays 950.50 €. Ben pays 1.950 €.', '950 €', 'Ben pays 990 €.', 'Ann pays 950.50 €. Ben pays 1.950 €.'],
  ['| Item | Price |\n|---|---|\n| Tea | 312 |\n| Cups | 298 |', 'Tea | 312', 'Tea is 320.', '| Item | Price |\n|---|---|\n| Cups | 298 |'],
  ['Deploy:\n```\nnpm test\nnpm run deploy\n```\nTell  Ben.', 'npm run deploy', 'It deploys itself.', 'Deploy:\n```\nnpm test\n```\nTell  Ben.'],
  ['अन्ना उल्म में रहती है। वह मेवे नहीं खा सकती।', 'अन्ना उल्म में रहती है', 'अन्ना ग्राज़ में रहती है।', 'वह मेवे नहीं खा सकती।'],
  ['安娜住在乌尔姆。她不能吃坚果。', '安娜住在乌尔姆', '安娜住在格拉茨。', '她不能吃坚果。'],
];

test.each(corrections)('what is put right takes away its own words alone: %s', (note, instead, now, stays) => {
  const stamp = '2026-03-02 10:05, chat:1.1.5';
  expect(withFacts(note, { text: now, stamp, instead })).toBe(`${stays}\n\n${stamp}: ${now}`);
  const later = withFacts(`${stays}\n\n${stamp}: ${note}`, { text: now, stamp, instead });
  expect(later).toContain(now);
});

test('what a note holds is not added again', () => {
  const old = 'Prof. Weber works at Kestrel.\n\n2026-03-02 10:05, chat:1.1.5: His code is 12. He has a dog.';
  const add = (text: string) => withFacts(old, { text, stamp: '2026-03-03, chat:1.1.5', instead: '' });
  expect(['Prof. weber works at Kestrel!', 'His code is 12.', 'He has a dog'].map(add)).toEqual(
    Array(3).fill(undefined),
  );
  expect(add('Prof. Weber works at Kestrel. His birthday is on 3. Mai.')).toBe(
    `${old}\n\n2026-03-03, chat:1.1.5: His birthday is on 3. Mai.`,
  );
});

test('a note of any length can be quoted whole', () => {
  const long = 'The door code is 12 and Anna lives in Ulm. '.repeat(3000);
  expect(withFacts(long, { text: 'Anna has moved.', stamp: '2026-03-03, chat:1.1.5', instead: long })).toContain(
    long.trim(),
  );
});

test('a note with a long stretch of empty lines is read at once', () => {
  const note = `Ann${'\n'.repeat(300_000)}Ben`;
  expect(newestFactsFirst(note)).toBe(note);
});

import { expect, test } from 'vitest';
import { composeInstructions, insertTemplateInstructions, stripStandardComment } from './compose-instructions.ts';

const how = '# How I work\nWith care.';
const role = '## My role\nStandard role.';
const have = '## What I have here\nNothing.';
const nearlyFull = 'x'.repeat(59_990);

test.each([
  ['plain text is framed', 'Own.', `${role}\n\nOwn.\n\n${have}`],
  ['an own role stays alone', '## Your role\nOwn.', `## Your role\nOwn.\n\n${have}`],
  ['an own inventory stays alone', 'Own.\n## What I have here\nKeys.', `${role}\n\nOwn.\n## What I have here\nKeys.`],
  ['an own way of working is left as it is', '# How I work\nFast.', '# How I work\nFast.'],
  ['a text with no room for the frame is left as it is', nearlyFull, nearlyFull],
])('%s', (_, text, composed) => {
  expect(composeInstructions(text, [how, role, have].join('\n\n'))).toBe(composed);
});

test.each([
  ['Own.', 'Trade.\n\nOwn.'],
  ['Own. Trade.', 'Own. Trade.'],
  [`${role}\n${have}`, `${role}\n\nTrade.\n\n${have}`],
  [how, how],
])('the template joins %j', (given, joined) => {
  expect(insertTemplateInstructions(given, 'Trade.\n')).toBe(joined);
});

test('an embedded standard goes, and with it a way of working that only repeats it', () => {
  const block = `\n\n<!-- Tamsel standard: agent · 0123abcd\nA note.\n\n# How I work\nWith -- > care.\n\n${role}\n-->  `;
  expect(stripStandardComment(`# How I work\nWith  --> care.\n## My role\nOwn.${block}`)).toBe('## My role\nOwn.');
  expect(stripStandardComment(`# How I work\nFast.${block}`)).toBe('# How I work\nFast.');
});

import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { sha256Hex } from '../../../machine/encodings.ts';
import { tempFolder } from '../../../tests/support/temp-folder.ts';
import { describeText } from './describe-text.ts';
import { writeDescription } from './write-description.ts';

test.each([
  [{ text: '', structured: { description: '"I use this\nwhen I ship."' } }, 'I use this when I ship.'],
  [{ text: 'x'.repeat(300) }, `${'x'.repeat(239)}…`],
  [{ text: 'Eleven long' }, ''],
])("a helper's answer becomes one usable line, or none (%#)", async (answer, line) => {
  expect(await describeText(async () => ({ ...answer, by: 'model' }), 'Deploy', 'Text')).toBe(line);
});

test.each([
  ['Body\r\n', '---\nname: a\ndescription: "$& b"\n---\n\nBody\n'],
  ['---\nv: 1\nname: c\n---\nBody', '---\nv: 1\nname: c\ndescription: "$& b"\n---\n\nBody'],
  ['---\ndescription: >\n  x\n  y\nv: 1\n---\n\nBody', '---\ndescription: "$& b"\nv: 1\n---\n\nBody'],
])('a description goes into %j, unless its author changed it meanwhile', (text, result) => {
  const file = join(tempFolder(), 'SKILL.md');
  writeFileSync(file, text);
  expect(writeDescription(file, 'a', 'late', sha256Hex('as it was read'))).toBe(false);
  writeDescription(file, 'a', '$& b', sha256Hex(text));
  expect(readFileSync(file, 'utf8')).toBe(result);
});

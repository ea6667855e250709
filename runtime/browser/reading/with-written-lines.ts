import type { Page } from 'playwright-core';
import { writtenText } from '../../../common/browser/written-text.ts';
import { tryParseJson } from '../../../common/json.ts';
import { oneLine } from '../../../common/text/cut-text.ts';
import { answerWithin } from '../../../common/time/answer-within.ts';

const answerMs = 1500;
const mostFields = 100;
const longest = 20_000;
const fieldLine = /^(\s*- '?textbox\b.*\]'?: )(.*)$/;

/** The driver's outline has what stands in a field on one line. Here long texts get their lines back. */
export async function withWrittenLines(page: Page, outline: string): Promise<string> {
  if (!outline.split('\n').some((line) => fieldLine.test(line))) return outline;
  const written = new Map<string, string>();
  const read = page.frames().map(async (frame) => {
    const values = frame
      .locator('textarea')
      .evaluateAll(
        (fields, [most, letters]) =>
          fields.slice(0, most).map((field) => (field as HTMLTextAreaElement).value.slice(0, letters)),
        [mostFields, longest] as const,
      );
    for (const value of await answerWithin(answerMs, values).catch(() => [])) written.set(flat(value), value);
  });
  await Promise.all(read);
  return outline.replace(new RegExp(fieldLine, 'gm'), (line, field: string, shown: string) => {
    const value = written.get(flat(shown.startsWith('"') ? String(tryParseJson(shown) ?? shown) : shown));
    return value && /[\r\n]/.test(value.trim()) ? field + writtenText(value) : line;
  });
}

/** As the driver shows it. */
function flat(text: string): string {
  return oneLine(text.replace(/[\u200b\u00ad]/g, ''));
}

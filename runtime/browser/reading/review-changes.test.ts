import { expect, test } from 'vitest';
import { retold, told } from '../../../common/browser/told-text.ts';
import { reviewChanges } from './review-changes.ts';

const url = told`http://shop.test/`;
const page = ['- heading "Orders" [ref=e1]', ...Array.from({ length: 99 }, (_, n) => `- text: Order ${n}`)];
const linesOf = (lines: string[]) => retold(() => lines.join('\n'));
const review = (before: string[], after: string[]) =>
  reviewChanges({ before: linesOf(before), after: linesOf(after), urlBefore: url, url, title: told`` });

test('a new dialog comes before all else that changed', () => {
  const others = Array.from({ length: 70 }, (_, n) => `- text: News ${n}`);
  const dialog = ['- dialog "Sure?" [ref=e2]:', '  - group [ref=e3]:', '    - button "Yes" [ref=e4]'];
  const { text } = review(page, [...page, ...others, ...dialog, '- text: Last']);
  expect(text).toMatch(
    /\n\+ dialog "Sure\?" \[ref=e2\]:\n\+ group \[ref=e3\]:\n\+ button "Yes" \[ref=e4\]\n\+ text: News 0/,
  );
});

test('a page that was loaded again is shown whole, since no ref from before holds', () => {
  const again = page.map((line) => line.replace('ref=e', 'ref=f1e'));
  expect(review(page, again)).toMatchObject({ full: true, text: expect.stringContaining(again.join('\n')) });
  expect(review(page, [...page, '- text: New'])).toMatchObject({ full: false, added: 1 });
});

test('the field that lost the focus is no change', () => {
  const [name, town] = ['- textbox "Name" [ref=e8]: Ada', '- textbox "Town" [ref=e9]'];
  const focused = (line: string) => line.replace(' [ref', ' [active] [ref');
  const { text } = review([...page, focused(name), town], [...page, name, focused(town)]);
  expect(text.split('\n').slice(1)).toEqual(['+ textbox "Town" [active] [ref=e9]']);
});

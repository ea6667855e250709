import { expect, test } from 'vitest';
import { withoutNoise } from './page-reader.ts';

test('an outline keeps what can be read or used, at its place', () => {
  const outline = `- generic [active] [ref=e1]:
  - generic [ref=e2]:
    - text: \uf0c9
    - button "\uf144 Compose" [ref=e3] [cursor=pointer]
    - button "\uf00d" [ref=e4] [cursor=pointer]:
      - img [ref=e5]
  - generic "Unread" [ref=e6]: \uf111
  - generic [ref=e7] [cursor=pointer]:
    - textbox "Name" [ref=e8]: generic [ref=e9]:
- main [ref=e10]`;
  expect(withoutNoise(outline)).toBe(`- button "Compose" [ref=e3]
- button [ref=e4]:
  - img [ref=e5]
- generic "Unread" [ref=e6]
- generic [ref=e7] [cursor=pointer]:
  - textbox "Name" [ref=e8]: generic [ref=e9]:
- main [ref=e10]`);
});

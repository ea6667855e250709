import { expect, test } from 'vitest';
import { testServices } from '../../../tests/support/test-services.ts';
import { cameByMail, noteLinksOfLetter } from './known-links.ts';

/** Gone through again from each of its signs, a long link would hold up the company for hours. */
test.each(['.', ',', ':', ')'])('a letter with a link of nothing but "%s" is read at once', async (sign) => {
  const services = await testServices();
  const link = `https://a.example/${sign.repeat(1_000_000)}x`;
  noteLinksOfLetter(services, `See ${link}`);
  expect(cameByMail(services, new URL(link))).toBe(true);
});

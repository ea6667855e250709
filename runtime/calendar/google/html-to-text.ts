import { decodeEntities } from '../../../common/text/html-entities.ts';

/** Longer texts are cut before they are read, since no more of them is shown. */
const maxHtml = 20_000;

/** The text of a description, with its line breaks. */
export function htmlToText(html = ''): string {
  const text = html
    .slice(0, maxHtml)
    .replace(/<br ?\/?>|<\/(p|div|li)>/gi, '\n')
    .replace(/<[^<>]*>/g, '');
  return decodeEntities(text)
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

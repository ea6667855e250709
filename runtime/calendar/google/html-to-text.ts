/** Longer texts are cut before they are read, since no more of them is shown. */
const maxHtml = 20_000;

const entities: [RegExp, string][] = [
  [/&nbsp;/g, ' '],
  [/&lt;/g, '<'],
  [/&gt;/g, '>'],
  [/&quot;/g, '"'],
  [/&#39;/g, "'"],
  // Last, so that "&amp;lt;" stays "&lt;".
  [/&amp;/g, '&'],
];

/** The text of a description, with its line breaks. */
export function htmlToText(html = ''): string {
  const text = html
    .slice(0, maxHtml)
    .replace(/<br ?\/?>|<\/(p|div|li)>/gi, '\n')
    .replace(/<[^<>]*>/g, '');
  return entities
    .reduce((decoded, [entity, char]) => decoded.replace(entity, char), text)
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

const maxTags = 30_000;
const maxWordsInTag = 5000;
const maxReopened = 300_000;

/** Whether parsing and cleaning the HTML, which no worker can do, would hold up the page. It errs towards yes. */
export function isHeavyHtml(html: string): boolean {
  const tags = countMatches(html, /<[a-z]/gi);
  // A parser opens each unclosed one of these again in every later paragraph, unless it equals three others.
  const formatting = countMatches(html, /<(?:b|big|code|em|font|i|nobr|s|small|strike|strong|tt|u)[\s/]/gi);
  return tags > maxTags || formatting * tags > maxReopened || hasCrowdedTag(html);
}

export function countMatches(text: string, pattern: RegExp): number {
  return text.match(pattern)?.length ?? 0;
}

/** Each attribute that is removed is looked for among all the others of its tag. */
function hasCrowdedTag(html: string): boolean {
  let words = -1;
  for (const [token] of html.matchAll(/<[a-z]|>|=\s*(?:"[^"]*"|'[^']*')|[\s/]+/gi)) {
    if (token === '>') words = -1;
    else if ((words >= 0 || token[0] === '<') && ++words > maxWordsInTag) return true;
  }
  return false;
}

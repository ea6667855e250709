/** What a person reads on a page, on its buttons and in its frames too. */
export function shownText(page: Document): string {
  const buttons = page.querySelectorAll<HTMLInputElement>('input:is([type=submit], [type=button], [type=reset])');
  const frames = [...page.querySelectorAll('iframe')].map(({ contentDocument }) => contentDocument);
  return [
    // biome-ignore lint/performance/useDomNodeTextContent: only what a person sees counts
    page.body?.innerText ?? '',
    ...[...buttons].map(({ value }) => value),
    ...frames.map((frame) => (frame ? shownText(frame) : '')),
  ].join('\n');
}

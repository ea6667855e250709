const metaElements = '<meta charset="utf-8"><meta name="viewport" content="width=device-width, initial-scale=1">';
const documentStart = /^\s*(?:<!doctype[^>]*>\s*)?<html(?:\s[^<>]*)?>/i;
const headStart = /<head(?:\s[^<>]*)?>/i;

/** The page of a mini-app: its HTML, whole or a fragment, with the sandbox library ahead of its own scripts. */
export function sandboxDocument(html: string, library: string | undefined): string {
  const script = library ? `<script>${library.replace(/<\/(script)/gi, '<\\/$1')}</script>` : '';
  const head = metaElements + script;
  if (!documentStart.test(html)) return `<!doctype html><html><head>${head}</head><body>${html}</body></html>`;
  return headStart.test(html)
    ? html.replace(headStart, (tag) => tag + head)
    : html.replace(documentStart, (tag) => `${tag}<head>${head}</head>`);
}

const metaElements = '<meta charset="utf-8"><meta name="viewport" content="width=device-width, initial-scale=1">';
const documentStart = /^\s*(?:<!doctype[^>]*>\s*)?<html(?:\s[^<>]*)?>/i;

/** The page of a mini-app: its HTML, whole or a fragment, with the sandbox library ahead of its own scripts. */
export function sandboxDocument(html: string, library: string | undefined): string {
  const script = library ? `<script>${library.replace(/<\/(script)/gi, '<\\/$1')}</script>` : '';
  const head = metaElements + script;
  // A shadow root that the markup declares could hide a frame from the library.
  const own = html.replace(/shadowroot(?=mode)/gi, '$&-');
  // The library never goes inside the app's own markup, which could run before it or turn it into a comment.
  // Browsers merge a second <html> and <head> into the first.
  const start = `<!doctype html><html><head>${head}`;
  return documentStart.test(own) ? start + own : `${start}</head><body>${own}</body></html>`;
}

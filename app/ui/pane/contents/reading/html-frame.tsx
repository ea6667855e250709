import createPurifier from 'dompurify';
import { useMemo } from 'preact/hooks';
import { isHeavyHtml } from './html-weight.ts';
import { SourceInstead } from './plain-text.tsx';
import './html-frame.css';

const policy =
  "default-src 'none'; style-src 'unsafe-inline'; img-src data:; font-src data:; base-uri 'none'; form-action 'none'";

const sanitizer = createPurifier(window);
sanitizer.addHook('uponSanitizeAttribute', (_, attribute) => {
  if (/^(src|srcset|poster|background)$/.test(attribute.attrName) && !attribute.attrValue.startsWith('data:'))
    attribute.keepAttr = false;
});

/** A page with its own styles and embedded pictures, which cannot run, load, link or submit anything. */
export function HtmlFrame({ html, title }: { html: string; title: string }) {
  const page = useMemo(() => (isHeavyHtml(html) ? undefined : inertPage(html)), [html]);
  if (!page) return <SourceInstead text={html} />;
  // A frame that is given another page adds to the browser's history.
  return <iframe key={page} class="html-frame" sandbox="" title={title} srcdoc={page} />;
}

function inertPage(html: string): string {
  const clean = sanitizer.sanitize(html, {
    WHOLE_DOCUMENT: true,
    FORBID_TAGS: ['base', 'link', 'meta'],
    FORBID_ATTR: ['href', 'xlink:href', 'action', 'formaction'],
  });
  return `<!doctype html><meta http-equiv="Content-Security-Policy" content="${policy}">${clean}`;
}

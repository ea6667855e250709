import createPurifier, { type Config } from 'dompurify';
import { Marked } from 'marked';
import { boundedCache } from '../../data/bounded-cache.ts';

const embeddedPicture = /^data:image\/(?:png|jpe?g|gif|webp);/i;

const messageMarkdown = new Marked({
  gfm: true,
  breaks: false,
  // With its two HTML rules off, the parser takes tags for text and escapes them like any other.
  tokenizer: { html: () => undefined, tag: () => undefined },
  renderer: {
    // The page's policy admits no picture from elsewhere, so one becomes a link that opens it outside.
    image({ raw, href, title, text }) {
      if (embeddedPicture.test(href)) return false;
      const tokens = [{ type: 'text', raw: text, text: text || 'Image' }];
      return this.link({ type: 'link', raw, href, title: title || 'Open image', text, tokens });
    },
  },
});

const markdownSanitizeOptions: Config = {
  FORBID_TAGS: 'style form button textarea select iframe object embed svg math video audio source link meta base'.split(
    ' ',
  ),
  FORBID_ATTR: ['style', 'class', 'id', 'srcset', 'action', 'formaction'],
  ALLOWED_URI_REGEXP: /^(?:https?:|mailto:|#|data:image\/)/i,
  // The pattern above would otherwise judge these values too, and lists and tables would lose them.
  ADD_URI_SAFE_ATTR: ['type', 'start', 'align'],
  ALLOW_DATA_ATTR: false,
};

const markdownSanitizer = createPurifier(window);
markdownSanitizer.addHook('afterSanitizeAttributes', (element) => {
  // Each block runs in the direction of its own first letter.
  if (element.matches('body > :not(pre)')) element.setAttribute('dir', 'auto');
  if (element instanceof HTMLAnchorElement) guardLink(element);
  else if (element instanceof HTMLImageElement) guardImage(element);
  else if (element instanceof HTMLInputElement) guardInput(element);
});

/** Anybody's Markdown as HTML that runs nothing and loads nothing. */
export const markdownHtml = boundedCache(400, (text) =>
  markdownSanitizer.sanitize(messageMarkdown.parse(text, { async: false }), markdownSanitizeOptions),
);

function guardLink(link: HTMLAnchorElement): void {
  if (!/^(?:https?:|mailto:|#)/i.test(link.getAttribute('href') ?? '')) link.removeAttribute('href');
  link.rel = 'noopener noreferrer';
  link.removeAttribute('target');
}

function guardImage(image: HTMLImageElement): void {
  if (!embeddedPicture.test(image.getAttribute('src') ?? '')) image.removeAttribute('src');
}

function guardInput(input: HTMLInputElement): void {
  if (input.type === 'checkbox') input.disabled = true;
  else input.remove();
}

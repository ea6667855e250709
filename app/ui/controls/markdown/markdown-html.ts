import type { Config } from 'dompurify';
import createPurifier from 'dompurify';
import { attempt } from '../../../../common/attempt.ts';
import { embeddedPicture, messageMarkdown } from '../../../../common/markdown/message-markdown.ts';
import { boundedCache } from '../../data/bounded-cache.ts';

const chipAttributes = ['data-path', 'data-folder', 'data-dir', 'data-task', 'data-picture'];

const markdownSanitizeOptions: Config = {
  FORBID_TAGS: 'style form button textarea select iframe object embed svg math video audio source link meta base'.split(
    ' ',
  ),
  FORBID_ATTR: ['style', 'class', 'id', 'srcset', 'action', 'formaction'],
  ALLOWED_URI_REGEXP: /^(?:https?:|mailto:|#|data:image\/)/i,
  // The pattern above would otherwise judge these values too, and lists and tables would lose them.
  ADD_URI_SAFE_ATTR: ['type', 'start', 'align', ...chipAttributes],
  ADD_ATTR: chipAttributes,
  ALLOW_DATA_ATTR: false,
};

export const markdownSanitizer = createPurifier(window);
markdownSanitizer.addHook('afterSanitizeAttributes', (element) => {
  // Each block runs in the direction of its own first letter.
  if (element.matches('body > :not(pre, svg)')) element.setAttribute('dir', 'auto');
  if (element instanceof HTMLAnchorElement) guardLink(element);
  else if (element instanceof HTMLImageElement) guardImage(element);
  else if (element instanceof HTMLInputElement) guardInput(element);
});

/** Anybody's Markdown as HTML that runs nothing and loads nothing. */
export const markdownHtml = boundedCache(400, (text) =>
  cleanMarkdownHtml(messageMarkdown.parse(text, { async: false })),
);

/** The same without a paragraph around it. */
export const inlineMarkdownHtml = boundedCache(400, (text) =>
  cleanMarkdownHtml(messageMarkdown.parseInline(text, { async: false })),
);

export function cleanMarkdownHtml(html: string): string {
  return markdownSanitizer.sanitize(html, markdownSanitizeOptions);
}

function guardLink(link: HTMLAnchorElement): void {
  if (!/^(?:https?:|mailto:|#)/i.test(link.getAttribute('href') ?? '')) link.removeAttribute('href');
  link.rel = 'noopener noreferrer';
  link.removeAttribute('target');
  const target = link.dataset.path ?? link.getAttribute('href');
  if (!target) return;
  // The tooltip is never the author's to choose.
  link.title = target;
  const hidden = hiddenTarget(link.textContent, target);
  if (hidden) link.dataset.leadsTo = hidden;
  if (link.dataset.path) Object.assign(link, { role: 'link', tabIndex: 0 });
}

function guardImage(image: HTMLImageElement): void {
  if (!embeddedPicture.test(image.getAttribute('src') ?? '')) image.removeAttribute('src');
}

function guardInput(input: HTMLInputElement): void {
  if (input.type === 'checkbox') Object.assign(input, { disabled: true, ariaLabel: input.checked ? 'Done' : 'Open' });
  else input.remove();
}

/**
 * Where a link really leads, when its label names another place: "bank.example" that leads elsewhere gets the true
 * host written beside it.
 */
function hiddenTarget(label: string, target: string): string | undefined {
  const url = attempt(() => new URL(target));
  const isWeb = url?.protocol.startsWith('http');
  const place = (isWeb ? url?.hostname : url?.protocol === 'mailto:' ? url.pathname : undefined) ?? target;
  if (/\p{Cf}/u.test(label) || url?.username) return place;
  const plain = (name: string) => name.toLowerCase().replace(/^www\./, '');
  // Of an address only the host counts: the name of a file may follow it.
  const words = label.normalize('NFKC').slice(0, 2000).split(/\s+/);
  const named = words.flatMap((word) => /[\p{L}\p{N}.@_+-]*[\p{L}\p{N}]\.\p{L}{2,}/u.exec(word)?.[0] ?? []);
  const isTrue = (name: string) =>
    isWeb ? plain(name) === plain(place) : place.toLowerCase().includes(name.toLowerCase());
  return named.every(isTrue) ? undefined : place;
}

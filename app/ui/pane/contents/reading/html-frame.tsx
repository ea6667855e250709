import './html-frame.css';
import createPurifier from 'dompurify';
import { useEffect, useMemo, useState } from 'preact/hooks';
import { attempt } from '../../../../../common/attempt.ts';
import { fileKind } from '../../../../../common/paths/file-kind.ts';
import { pathBaseName } from '../../../../../common/paths/pc-path.ts';
import { mebibyte } from '../../../../../common/sizes.ts';
import { base64Of } from '../../../data/files/base64.ts';
import { readFileBlob } from '../../../data/files/read-file.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import type { PathPlace } from '../path-place.ts';
import { isHeavyHtml } from './html-weight.ts';
import { SourceInstead } from './plain-text.tsx';

const policy =
  "default-src 'none'; style-src 'unsafe-inline'; img-src data:; font-src data:; base-uri 'none'; form-action 'none'";
const maxPictures = 50;
const maxBytes = 20 * mebibyte;

type Pictures = ReadonlyMap<string, string>;

const sanitizer = createPurifier(window);
/** While a page is cleaned: the pictures that it gets, and the addresses of those that it lacks. */
let given: Pictures = new Map();
let lacking = new Set<string>();
sanitizer.addHook('uponSanitizeAttribute', (element, attribute) => {
  const { attrName, attrValue } = attribute;
  if (!/^(src|srcset|poster|background)$/.test(attrName) || attrValue.startsWith('data:')) return;
  const picture = element.localName === 'img' && attrName === 'src' ? given.get(attrValue) : undefined;
  if (picture) attribute.attrValue = picture;
  else attribute.keepAttr = false;
  if (!picture && element.localName === 'img' && lacking.size < maxPictures) lacking.add(attrValue);
});

interface HtmlFrameProps {
  html: string;
  title: string;
  /** Where the page lies, if its pictures lie beside it. */
  place?: PathPlace;
}

/** A page with its own styles and pictures, which cannot run, load, link or submit anything. */
export function HtmlFrame({ html, title, place }: HtmlFrameProps) {
  const [pictures, setPictures] = useState<Pictures>(new Map());
  const page = useMemo(() => (isHeavyHtml(html) ? undefined : inertPage(html, pictures)), [html, pictures]);
  useEffect(() => {
    let shown = true;
    async function load(addresses: string[], from: PathPlace): Promise<void> {
      const read = async (address: string) => [address, await readPictureBeside(from, address)] as const;
      const found = await Promise.all(addresses.map((address) => read(address).catch(() => [address] as const)));
      const news = found.flatMap(([address, picture]) => (picture ? [[address, picture] as const] : []));
      if (shown && news.length > 0) setPictures((before) => new Map([...before, ...news]));
    }
    if (page && place) void load(page.lacking, place);
    return () => {
      shown = false;
    };
  }, [html]);
  if (!page) return <SourceInstead text={html} />;
  // A frame that is given another page adds to the browser's history.
  return <iframe key={page.text} class="html-frame" sandbox="" title={title} srcdoc={page.text} />;
}

function inertPage(html: string, pictures: Pictures): { text: string; lacking: string[] } {
  given = pictures;
  lacking = new Set();
  const clean = sanitizer.sanitize(html, {
    WHOLE_DOCUMENT: true,
    FORBID_TAGS: ['base', 'link', 'meta'],
    FORBID_ATTR: ['href', 'xlink:href', 'action', 'formaction'],
  });
  const text = `<!doctype html><meta http-equiv="Content-Security-Policy" content="${policy}">${clean}`;
  return { text, lacking: [...lacking] };
}

/**
 * A picture that lies beside a page, as a "data:" address. A page can name whatever it likes, so it gets only what every
 * agent may read anyway.
 */
async function readPictureBeside(page: PathPlace, address: string): Promise<string | undefined> {
  const written = attempt(() => decodeURIComponent(address)) ?? address;
  if (/^[\\/]|^[a-z][a-z\d+.-]*:/i.test(written) || fileKind('', written) !== 'image') return undefined;
  const path = page.path.slice(0, page.path.length - pathBaseName(page.path).length) + written;
  const { id } = await rpc.call('files.uploadPath', { ...page, path, unasked: true });
  const picture = await readFileBlob(id, maxBytes);
  return picture.type.startsWith('image/') ? `data:${picture.type};base64,${await base64Of(picture)}` : undefined;
}

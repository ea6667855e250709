import createPurifier from 'dompurify';
import { useEffect, useMemo, useState } from 'preact/hooks';
import type { PathPlace } from '../path-place.ts';
import { isHeavyHtml } from './html-weight.ts';
import { readPictureBeside } from './picture-beside.ts';
import { SourceInstead } from './plain-text.tsx';
import './html-frame.css';

const policy =
  "default-src 'none'; style-src 'unsafe-inline'; img-src data:; font-src data:; base-uri 'none'; form-action 'none'";
const maxPictures = 50;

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

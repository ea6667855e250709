// Reads the PDF on standard input and prints { pages, text } or { failure } as JSON. A line is a page, and `next` the page
// with which another reading goes on when this one has the characters that it may, or half of its time is over.
// Arguments: the folder of the PDF library, then the first page, the most characters, bytes of memory and ms.
// With the number of a page and the longest edge in pixels, the text is that page's, and its { picture } comes along.
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { pathToFileURL } from 'node:url';
import { watchMemory } from './watch-memory.mjs';

const [library, firstPage, maxChars, maxBytes, maxMs, shownPage = 0, edge] = process.argv.slice(2);

// The runtime ends a slow reader itself; the time here is for one whose runtime was killed.
watchMemory(maxBytes, 2 * Number(maxMs) + 5000);

// Standard output is the answer's alone.
console.log = console.error;
const { getDocument } = await import(pathToFileURL(join(library, 'legacy', 'build', 'pdf.mjs')).href);

/** What text alone can do without: the letters of usual fonts, and the ways in which scanners pack their pages. */
const forPictures = {
  standardFontDataUrl: `${join(library, 'standard_fonts')}/`,
  wasmUrl: `${join(library, 'wasm')}/`,
};

async function read(data) {
  const pdf = await getDocument({
    data,
    cMapUrl: `${join(library, 'cmaps')}/`,
    ...(Number(shownPage) > 0 && forPictures),
    useSystemFonts: false,
    disableFontFace: true,
    isEvalSupported: false,
    stopAtErrors: true,
    verbosity: 0,
  }).promise;
  const pages = pdf.numPages;
  if (Number(shownPage) > 0) return { pages, ...(shownPage <= pages && (await show(pdf, Number(shownPage)))) };
  let [text, next] = ['', Number(firstPage)];
  for (const hasTime = () => performance.now() < Number(maxMs) / 2; next <= pages && text.length < Number(maxChars); next++) {
    if (text && !hasTime()) break;
    const page = await pdf.getPage(next);
    const words = await textOf(page);
    text += words.length > Number(maxChars) ? `${words.slice(0, Number(maxChars))} [… the page goes on]\n` : words;
    page.cleanup();
  }
  return { pages, text, ...(next <= pages && { next }) };
}

async function textOf(page) {
  const { items } = await page.getTextContent();
  // An item may be a part of a word; the blanks between words are items of their own.
  const words = items.map(({ str = '', hasEOL }) => (hasEOL ? `${str} ` : str)).join('');
  return `${words.replace(/[\r\n]+/g, ' ')}\n`;
}

async function show(pdf, number) {
  const page = await pdf.getPage(number);
  const { width, height } = page.getViewport({ scale: 1 });
  const viewport = page.getViewport({ scale: Number(edge) / Math.max(width, height) });
  const { canvas } = pdf.canvasFactory.create(Math.ceil(viewport.width), Math.ceil(viewport.height));
  await page.render({ canvas, viewport }).promise;
  const picture = canvas.toBuffer('image/jpeg', 90).toString('base64');
  return { text: await textOf(page), picture, width: canvas.width, height: canvas.height };
}

const answer = await read(new Uint8Array(await buffer(process.stdin))).catch((error) => ({ failure: error.name }));
process.stdout.write(JSON.stringify(answer), () => process.exit());

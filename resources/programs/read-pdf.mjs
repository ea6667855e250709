// Reads the PDF on standard input and prints { pages, text } or { failure } as JSON.
// Arguments: the folder of the PDF library, then the most pages to read the text of, characters, bytes of memory and ms.
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { pathToFileURL } from 'node:url';
import { Worker } from 'node:worker_threads';

const [library, maxPages, maxChars, maxBytes, maxMs] = process.argv.slice(2);

// The library unpacks without pause into buffers that no heap limit covers, so another thread keeps watch.
// The runtime ends a slow reader itself; the time here is for one whose runtime was killed.
const watch = `setInterval(() => {
  const isOver = process.memoryUsage.rss() > ${Number(maxBytes)} || performance.now() > ${2 * Number(maxMs)} + 5000;
  if (isOver) process.kill(process.pid, 'SIGKILL');
}, 20)`;
new Worker(watch, { eval: true }).unref();

// Standard output is the answer's alone.
console.log = console.error;
const { getDocument } = await import(pathToFileURL(join(library, 'legacy', 'build', 'pdf.mjs')).href);

async function read(data) {
  const pdf = await getDocument({
    data,
    cMapUrl: `${join(library, 'cmaps')}/`,
    useSystemFonts: false,
    disableFontFace: true,
    isEvalSupported: false,
    stopAtErrors: true,
    verbosity: 0,
  }).promise;
  const pages = pdf.numPages;
  let text = '';
  for (let number = 1; pages <= Number(maxPages) && number <= pages && text.length < Number(maxChars); number++) {
    const page = await pdf.getPage(number);
    const { items } = await page.getTextContent();
    // An item may be a part of a word; the blanks between words are items of their own.
    text += `${items.map(({ str = '', hasEOL }) => (hasEOL ? `${str} ` : str)).join('')}\n`;
    page.cleanup();
  }
  return { pages, text: text.slice(0, Number(maxChars)) };
}

const answer = await read(new Uint8Array(await buffer(process.stdin))).catch((error) => ({ failure: error.name }));
process.stdout.write(JSON.stringify(answer), () => process.exit());

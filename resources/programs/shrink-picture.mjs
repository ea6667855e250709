// Reads a picture on standard input and prints { data, width, height } as JSON: a JPEG that is no longer than an edge.
// Arguments: the folder of the PDF library, which brings the canvas, then that edge, bytes of memory and ms, and the part of the
// picture as four shares: left, top, width, height.
import { createRequire } from 'node:module';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { watchMemory } from './watch-memory.mjs';

const [library, edge, maxBytes, maxMs, ...part] = process.argv.slice(2);
// The runtime ends a slow reader itself; the time here is for one whose runtime was killed.
watchMemory(maxBytes, 2 * Number(maxMs) + 5000);
const { createCanvas, loadImage } = createRequire(join(library, 'package.json'))('@napi-rs/canvas');

async function shrink(data) {
  const image = await loadImage(data);
  const [left, top, width, height] = part.map((share, at) => share * (at % 2 === 0 ? image.width : image.height));
  const scale = Math.min(1, edge / Math.max(width, height));
  const canvas = createCanvas(Math.max(1, Math.round(width * scale)), Math.max(1, Math.round(height * scale)));
  const context = canvas.getContext('2d');
  // What is transparent lies on white.
  context.fillStyle = 'white';
  context.fillRect(0, 0, canvas.width, canvas.height);
  context.drawImage(image, left, top, width, height, 0, 0, canvas.width, canvas.height);
  return {
    data: (await canvas.encode('jpeg', 85)).toString('base64'),
    width: canvas.width,
    height: canvas.height,
  };
}

const answer = await shrink(await buffer(process.stdin)).catch((error) => ({ failure: error.message }));
process.stdout.write(JSON.stringify(answer), () => process.exit());

import { attempt } from '../../../../common/attempt.ts';
import { mebibyte } from '../../../../common/sizes.ts';
import { SignalMap } from '../signal-map.ts';
import { base64Of } from './base64.ts';
import { FileTooLarge, readFileBlob } from './read-file.ts';

// Object URLs of stored files: one for each file, shared by every view that shows it.

/** A larger file is opened or saved another way. */
export const inMemoryLimit = 25 * mebibyte;
const budgetBytes = 96 * mebibyte;

/** An object URL has the page's origin, so a type that can run script must never open from one. */
const inertType = /^(image\/(?!svg)[\w.-]+|(audio|video)\/[\w.-]+|application\/pdf|text\/plain)\s*(;|$)/i;

const maxShapes = 200_000;

interface Load {
  url: Promise<string>;
  bytes: number;
  tooLargeFor?: number;
}

/** The one used last stands last. */
const loads = new Map<string, Load>();
const holders = new Map<string, number>();

/** By file id, from 0 to 1, while the file loads. */
export const fileProgress = new SignalMap<number>();

/** Whoever keeps showing the address holds it by `holdFileUrl`; views use `useFileUrl`, which does both. */
export function fileObjectUrl(id: string, limit = inMemoryLimit): Promise<string> {
  const known = loads.get(id);
  const load = known && limit <= (known.tooLargeFor ?? Infinity) ? known : startLoad(id, limit);
  loads.delete(id);
  loads.set(id, load);
  return load.url;
}

/** Keeps the file's address from being revoked; gives the function that lets go. */
export function holdFileUrl(id: string): () => void {
  holders.set(id, (holders.get(id) ?? 0) + 1);
  return () => {
    const left = (holders.get(id) ?? 1) - 1;
    if (left > 0) holders.set(id, left);
    else holders.delete(id);
  };
}

function startLoad(id: string, limit: number): Load {
  fileProgress.set(id, 0);
  const read = async () => {
    try {
      const blob = await readFileBlob(id, limit, (share) => fileProgress.set(id, share));
      load.bytes = blob.size;
      evictBeside(id);
      return await addressOf(blob);
    } catch (error) {
      if (error instanceof FileTooLarge) load.tooLargeFor = limit;
      else loads.delete(id);
      throw error;
    } finally {
      fileProgress.delete(id);
    }
  };
  const load: Load = { url: read(), bytes: 0 };
  return load;
}

/** A drawing gets a data address, which has no origin. */
async function addressOf(blob: Blob): Promise<string> {
  if (blob.type.startsWith('image/svg+xml')) {
    if (isHeavyDrawing(await blob.text())) throw new Error('The drawing is broken or too complex to show here.');
    return `data:image/svg+xml;base64,${await base64Of(blob)}`;
  }
  return URL.createObjectURL(inertType.test(blob.type) ? blob : blob.slice(0, blob.size, 'application/octet-stream'));
}

function evictBeside(newId: string): void {
  let total = [...loads.values()].reduce((sum, { bytes }) => sum + bytes, 0);
  for (const [id, { url, bytes }] of loads) {
    if (total <= budgetBytes) return;
    if (id === newId || bytes === 0 || holders.has(id)) continue;
    loads.delete(id);
    total -= bytes;
    void url.then(URL.revokeObjectURL);
  }
}

/**
 * The page's own thread draws a picture, and parts that each repeat another ten times make a billion shapes of one
 * kilobyte. A drawing that cannot be weighed counts as heavy.
 */
function isHeavyDrawing(svg: string): boolean {
  const drawing = new DOMParser().parseFromString(svg, 'image/svg+xml');
  const weights = new Map<Element, number>();

  function referencedBy({ attributes }: Element): Element[] {
    return [...attributes].flatMap(({ localName, value }) => {
      const id = (localName === 'href' ? /#(.*\S)/ : /url\(\s*["']?#([^"')\s]+)/).exec(value)?.[1];
      return (id && drawing.getElementById(decodeURIComponent(id))) || [];
    });
  }

  function weigh(element: Element): number {
    let weight = weights.get(element);
    if (weight !== undefined) return weight;
    // A part that leads back to itself is not drawn again.
    weights.set(element, 0);
    const parts = [...element.children, ...(element.localName === 'a' ? [] : referencedBy(element))];
    weight = parts.reduce((sum, part) => sum + weigh(part), 1);
    weights.set(element, weight);
    return weight;
  }

  if (drawing.querySelector('parsererror')) return true;
  return (attempt(() => weigh(drawing.documentElement)) ?? Infinity) > maxShapes;
}

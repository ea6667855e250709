import { post, postJson, readInput, type Step, TaskFailure } from './ask-job.ts';
import { drawingSurface, encode } from './page-media.ts';

interface Rectangle {
  x: number;
  y: number;
  w: number;
  h: number;
}

export interface ImageSpec {
  task: 'image';
  maxPx: number;
  /** Both as fractions of the whole picture. */
  region?: Rectangle;
  cover?: Rectangle[];
  maxBytes: number;
  inputBytes: number;
  svg: boolean;
  /** The side of a drawing that names none. */
  svgPx: number;
  opaque: boolean;
  lossless: boolean;
  quality: number;
}

interface Size {
  width: number;
  height: number;
}

interface Cut extends Size {
  left: number;
  top: number;
}

type Source = Size & ({ bitmap: ImageBitmap } | { drawing: HTMLImageElement });

const lastQuality = 0.6;

/** Cuts a picture out, makes it smaller and paints over what nobody is to see. */
export async function prepareImage(spec: ImageSpec, step: Step): Promise<void> {
  const source = await openPicture(spec);
  try {
    if (!(source.width > 0 && source.height > 0)) throw new Error('The picture has no size.');
    const cut = cutOf(source, spec.region);
    const long = Math.max(cut.width, cut.height);
    const target = Math.min(spec.maxPx, spec.svg ? Math.max(long, spec.svgPx) : long);
    const side = (length: number) => Math.max(1, Math.round((length * target) / long));
    step('encode');
    const { context } = drawingSurface(side(cut.width), side(cut.height));
    context.imageSmoothingQuality = 'high';
    await draw(context, source, cut);
    paintCovers(context, source, cut, spec.cover);
    const blob = await encodeWithin(context, spec);
    await post('image', blob, blob.type || 'application/octet-stream');
  } finally {
    if ('bitmap' in source) source.bitmap.close();
  }
  await postJson('done', {});
}

async function openPicture({ inputBytes, svg, svgPx }: ImageSpec): Promise<Source> {
  if (!svg) {
    const input = await readInput();
    if (input.size > inputBytes) throw new TaskFailure('too-large');
    const bitmap = await createImageBitmap(input);
    return { bitmap, width: bitmap.width, height: bitmap.height };
  }
  const drawing = new Image();
  drawing.src = 'video';
  await drawing.decode();
  return { drawing, width: drawing.naturalWidth || svgPx, height: drawing.naturalHeight || svgPx };
}

function cutOf({ width, height }: Size, { x, y, w, h }: Rectangle = { x: 0, y: 0, w: 1, h: 1 }): Cut {
  const left = Math.min(width - 1, Math.floor(x * width));
  const top = Math.min(height - 1, Math.floor(y * height));
  return {
    left,
    top,
    width: Math.max(1, Math.min(width - left, Math.round(w * width))),
    height: Math.max(1, Math.min(height - top, Math.round(h * height))),
  };
}

async function draw(context: CanvasRenderingContext2D, source: Source, cut: Cut): Promise<void> {
  const { width, height } = context.canvas;
  const { left, top } = cut;
  if ('drawing' in source) {
    const [sx, sy] = [width / cut.width, height / cut.height];
    context.drawImage(source.drawing, -left * sx, -top * sy, source.width * sx, source.height * sy);
  } else if (width === cut.width && height === cut.height) context.drawImage(source.bitmap, -left, -top);
  else {
    const resize = { resizeWidth: width, resizeHeight: height, resizeQuality: 'high' } as const;
    const resized = await createImageBitmap(source.bitmap, left, top, cut.width, cut.height, resize);
    context.drawImage(resized, 0, 0);
    resized.close();
  }
}

/** Never thinner than asked: its edges go outward. */
function paintCovers(context: CanvasRenderingContext2D, source: Size, cut: Cut, covers: Rectangle[] = []): void {
  const { width, height } = context.canvas;
  const [sx, sy] = [width / cut.width, height / cut.height];
  context.fillStyle = '#000000';
  for (const { x, y, w, h } of covers) {
    const left = Math.max(0, Math.floor((x * source.width - cut.left) * sx));
    const top = Math.max(0, Math.floor((y * source.height - cut.top) * sy));
    const right = Math.min(width, Math.ceil(((x + w) * source.width - cut.left) * sx));
    const bottom = Math.min(height, Math.ceil(((y + h) * source.height - cut.top) * sy));
    if (right > left && bottom > top) context.fillRect(left, top, right - left, bottom - top);
  }
}

async function encodeWithin(context: CanvasRenderingContext2D, spec: ImageSpec): Promise<Blob> {
  const { quality, maxBytes } = spec;
  const { canvas } = context;
  const isPng = spec.lossless || (!spec.opaque && isTransparent(context));
  const first = await encode(canvas, isPng ? 'image/png' : 'image/jpeg', quality);
  if (first.size <= maxBytes) return first;
  const onWhite = drawingSurface(canvas.width, canvas.height);
  onWhite.context.fillStyle = '#ffffff';
  onWhite.context.fillRect(0, 0, canvas.width, canvas.height);
  onWhite.context.drawImage(canvas, 0, 0);
  const second = await encode(onWhite.canvas, 'image/jpeg', quality);
  return second.size <= maxBytes ? second : encode(onWhite.canvas, 'image/jpeg', lastQuality);
}

function isTransparent(context: CanvasRenderingContext2D): boolean {
  const { data } = context.getImageData(0, 0, context.canvas.width, context.canvas.height);
  for (let at = 3; at < data.length; at += 4) if (data[at] !== 255) return true;
  return false;
}

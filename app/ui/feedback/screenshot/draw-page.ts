// A browser does not let a page see itself, so the page is drawn a second time: a copy of its elements and style sheets
// becomes a picture. Frames and videos stay empty in it.
import { decodePicture } from '../report/fit-image.ts';

const greatestScale = 2;

/** Outside the top layer, a dialog has to be told its place. */
const ownRules = `
  * { scrollbar-color: transparent transparent !important }
  *, ::before, ::after { animation: none !important; transition: none !important }
  dialog[open] { position: fixed; inset: 0 }`;

export async function drawPage(): Promise<string> {
  const page = document.documentElement;
  const copy = page.cloneNode(true) as HTMLElement;
  copyState(page, copy);
  for (const gone of copy.querySelectorAll('head, script, iframe, video, audio')) gone.remove();
  copy.prepend(Object.assign(document.createElement('style'), { textContent: styleRules() + ownRules }));

  const { innerWidth: width, innerHeight: height } = window;
  const size = `width="${width}" height="${height}"`;
  const markup = `<foreignObject ${size}>${xmlOf(copy)}</foreignObject>`;
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" ${size}>${markup}</svg>`;
  const image = await decodePicture(`data:image/svg+xml;charset=utf-8,${encodeURIComponent(drawing)}`);
  const scale = Math.min(devicePixelRatio, greatestScale);
  const canvas = Object.assign(document.createElement('canvas'), { width: width * scale, height: height * scale });
  canvas.getContext('2d')?.drawImage(image, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL('image/jpeg', 0.92);
}

/** Without what a page can show and XML cannot hold. */
function xmlOf(copy: HTMLElement): string {
  const xml = new XMLSerializer().serializeToString(copy);
  return xml.replace(/[\u0000-\u0008\u000b\u000c\u000e-\u001f\ufffe\uffff]|\p{Surrogate}/gu, '');
}

/** In a picture the page is not the root, and nothing can hover. */
function styleRules(): string {
  const hovers = matchMedia('(hover: hover)').matches ? '(width >= 0px)' : '(width < 0px)';
  const rules = [...document.styleSheets].flatMap(({ cssRules }) => [...cssRules]);
  return rules
    .map(({ cssText }) => cssText.replaceAll(':root', 'html').replaceAll('(hover: hover)', hovers))
    .join('\n');
}

/** Writes into a copy of the page what its markup does not hold: typed texts, ticks, pictures and how far it is scrolled. */
function copyState(page: Element, copy: Element): void {
  const copies = copy.querySelectorAll<HTMLElement>('*');
  for (const [index, element] of page.querySelectorAll<HTMLElement>('*').entries()) {
    const twin = copies[index];
    if (!twin) return;
    if (element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement) copyValue(element, twin);
    else if (element instanceof HTMLImageElement || element instanceof HTMLCanvasElement) copyPicture(element, twin);
    if (element.scrollTop || element.scrollLeft) copyScroll(element, twin);
  }
}

/** A secret stays one. */
function copyValue(field: HTMLInputElement | HTMLTextAreaElement, twin: HTMLElement): void {
  const isSecret = field.type === 'password' || field.classList.contains('secret-input');
  const text = isSecret ? '•'.repeat(field.value.length) : field.value;
  if (field instanceof HTMLTextAreaElement) twin.textContent = text;
  else twin.setAttribute('value', text);
  if (field instanceof HTMLInputElement) twin.toggleAttribute('checked', field.checked);
}

/** The picture of a page loads nothing, so its own pictures come along. */
function copyPicture(picture: HTMLImageElement | HTMLCanvasElement, twin: HTMLElement): void {
  const { width, height } = picture.getBoundingClientRect();
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  const isDrawn = width > 0 && height > 0 && (picture instanceof HTMLCanvasElement || picture.naturalWidth > 0);
  if (isDrawn) canvas.getContext('2d')?.drawImage(picture, 0, 0, width, height);
  const image = Object.assign(document.createElement('img'), { src: canvas.toDataURL() });
  image.className = twin.className;
  image.style.cssText = `${twin.style.cssText}; width: ${width}px; height: ${height}px`;
  twin.replaceWith(image);
}

function copyScroll({ scrollLeft, scrollTop }: HTMLElement, twin: HTMLElement): void {
  for (const child of twin.children) {
    if (child instanceof HTMLElement) child.style.translate = `${-scrollLeft}px ${-scrollTop}px`;
  }
}

// A browser does not let a page see itself, so the page is drawn a second time: a copy of its elements and style sheets
// becomes a picture. Frames and videos stay empty in it.
import { decodePicture } from '../report/fit-image.ts';
import { copyState } from './copy-state.ts';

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

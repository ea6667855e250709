/** Writes into a copy of the page what its markup does not hold: typed texts, ticks, pictures and how far it is scrolled. */
export function copyState(page: Element, copy: Element): void {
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

import { showToast } from '../notices/toasts.ts';

/** In the link's place. If it can't be shown, the next press opens it outside. */
export function loadPicture(link: HTMLElement, src: string): void {
  const picture = Object.assign(new Image(), { alt: link.textContent, title: src, referrerPolicy: 'no-referrer', src });
  picture.onerror = () => {
    delete link.dataset.picture;
    picture.replaceWith(link);
    const body = 'Press it again to open its address.';
    showToast({ title: 'This picture could not be loaded', body, tone: 'error' });
  };
  link.replaceWith(picture);
}

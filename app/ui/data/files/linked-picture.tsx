import { useFileUrl } from './use-file-url.ts';

/** A stored picture, read over the page's link where that is all there is. */
export function LinkedPicture({ id }: { id: string }) {
  const { url } = useFileUrl(id);
  return url ? <img src={url} alt="" /> : null;
}

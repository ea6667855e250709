import { useFileUrl } from '../data/files/use-file-url.ts';

/** A stored picture, read over the phone's link, which carries no requests for addresses. */
export function LinkedPicture({ id }: { id: string }) {
  const { url } = useFileUrl(id);
  return url ? <img src={url} alt="" /> : null;
}

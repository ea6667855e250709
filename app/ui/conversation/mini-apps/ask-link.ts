import { askRequest, confirmDialog } from '../../controls/layers/ask.ts';
import { openLink } from '../../foundation/addresses.ts';
import { linkPlace } from '../blocks/link-place.ts';

/** Never while any question is open: the app's would take its place under the person's finger. */
export async function openAskedLink(url: string, open: (address: string) => void = openLink): Promise<boolean> {
  if (!linkPlace(url) || url.length > 2048 || askRequest.peek()) return false;
  const { href } = new URL(url);
  const agreed = await confirmDialog({
    title: 'Open link from mini-app?',
    body: href,
    confirmLabel: 'Open',
    careful: true,
  });
  if (agreed) open(href);
  return agreed;
}

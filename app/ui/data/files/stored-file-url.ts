import { shellAddress } from '../../../../common/desktop/shell-addresses.ts';
import { isFileId } from '../../../../common/ids.ts';
import { phoneHostPort } from '../../foundation/hosts.ts';
import { token } from '../../foundation/link/token.ts';
import { isPcWindow, limitedApp } from '../../foundation/platform.ts';

/** The phone apps reach the company over a link that carries calls, and no requests for addresses. */
export const overDeviceLink = phoneHostPort !== undefined || limitedApp;

/** In the web app the address holds the person's token. */
export function storedFileUrl(id: string): string | undefined {
  if (!isFileId(id)) return undefined;
  if (isPcWindow) return shellAddress('ot-file', id);
  const proof = overDeviceLink ? undefined : token.peek();
  return proof ? `/files/${id}?token=${encodeURIComponent(proof)}` : undefined;
}

/** An address with the person's token must not be copied, saved or sent to another screen. */
export function tokenMediaProps(address: string) {
  if (!/[?&]token=/.test(address)) return {};
  return {
    controlsList: 'nodownload noremoteplayback',
    disableRemotePlayback: true,
    disablePictureInPicture: true,
    onContextMenu: (event: Event) => event.preventDefault(),
  };
}

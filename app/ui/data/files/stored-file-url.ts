import { computed } from '@preact/signals';
import { shellAddress } from '../../../../common/desktop/shell-addresses.ts';
import { isFileId } from '../../../../common/ids.ts';
import { phoneHostPort } from '../../foundation/hosts.ts';
import { session } from '../../foundation/link/session.ts';
import { isPcWindow, limitedApp } from '../../foundation/platform.ts';

/**
 * The phone apps reach the company over a link that carries calls, and no requests for addresses. On plain http the
 * calls are sealed, and such requests would not be.
 */
export const overDeviceLink = phoneHostPort !== undefined || limitedApp || globalThis.isSecureContext === false;

/** Changes only with what it holds, or players would begin anew at every link. */
const fileTicket = computed(() => session.value?.fileTicket);

/** In the web app the address holds a ticket that reads files. */
export function storedFileUrl(id: string): string | undefined {
  if (!isFileId(id)) return undefined;
  if (isPcWindow) return shellAddress('ot-file', id);
  const ticket = overDeviceLink ? undefined : fileTicket.value;
  return ticket ? `/files/${id}?ticket=${ticket}` : undefined;
}

/** An address with a ticket must not be copied, saved or sent to another screen. */
export function ticketMediaProps(address: string) {
  if (!/[?&]ticket=/.test(address)) return {};
  return {
    controlsList: 'nodownload noremoteplayback',
    disableRemotePlayback: true,
    disablePictureInPicture: true,
    onContextMenu: (event: Event) => event.preventDefault(),
  };
}

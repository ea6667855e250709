import { signal } from '@preact/signals';
import { showToast, toastError } from '../../controls/notices/toasts.ts';
import { currentChatId } from '../../data/chats/chat-store.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { type WebsiteHere, windowBrowser } from '../websites/websites-here.ts';
import { siteName } from './picture-file.ts';

interface RegionSource {
  /** A data address. */
  src: string;
  /** Of the part that is cut out. */
  name: string;
  /** The page's. */
  address?: string;
}

/** The picture that the person marks a part of. */
export const regionSource = signal<RegionSource | null>(null);

/** For the menu that led here to be gone from the picture. */
const menuGoneMs = 150;

export async function markPageRegion({ tab }: WebsiteHere): Promise<void> {
  await mark('Could not take a picture of the page', async () => {
    await new Promise((resolve) => setTimeout(resolve, menuGoneMs));
    const picture = await windowBrowser?.capture(tab);
    return picture && { src: picture.dataUrl, name: `${siteName(picture.url)}-region.png`, address: picture.url };
  });
}

export async function markScreenRegion(): Promise<void> {
  await mark('Could not take a picture of the screen', async () => {
    const { dataUrl } = await rpc.call('computer.preview', {});
    return { src: dataUrl, name: 'screen-region.png' };
  });
}

async function mark(failureTitle: string, take: () => Promise<RegionSource | undefined>): Promise<void> {
  if (!currentChatId.peek()) return showToast({ title: 'Open a chat to add a region to' });
  try {
    regionSource.value = (await take()) ?? null;
  } catch (error) {
    toastError(error, failureTitle);
  }
}

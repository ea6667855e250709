import { desktopBridge } from '../../foundation/hosts.ts';
import { requestScreenshot } from '../../phone/ask-host.ts';
import { drawPage } from './draw-page.ts';

const limitMs = 3000;

/** What the window shows, as a data address; null when it cannot be captured. */
export async function takeScreenshot(): Promise<string | null> {
  const shot = desktopBridge?.capture
    ? desktopBridge.capture.window()
    : requestScreenshot().then((taken) => taken ?? drawPage());
  const late = new Promise<null>((resolve) => setTimeout(resolve, limitMs, null));
  return Promise.race([shot, late]).catch(() => null);
}

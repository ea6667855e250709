import { effectiveSecurity } from '../../../../common/security/effective-security.ts';
import { settingsValue } from '../../data/settings.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import { framePicture, grabFrame } from './grab-frame.ts';
import type { Region, SharedView } from './shared-view.ts';

interface AgentsFrame {
  frame?: HTMLCanvasElement;
  /** The programs whose windows are black in it. */
  closed?: string[];
}

/**
 * What agents get of that which the person shows. The app's window always shares the main screen, of which they get the same
 * picture in Secure mode as by their own tools; none where what is closed to them cannot be covered. In a browser, the person
 * picks what they share.
 */
export async function frameForAgents({ kind, stream }: SharedView, region?: Region): Promise<AgentsFrame> {
  const settings = settingsValue.peek();
  const isOpen = settings !== null && effectiveSecurity(settings).mode !== 'secure';
  if (kind !== 'screen' || !isPcWindow || isOpen) return { frame: await grabFrame(stream, region) };
  const picture = await rpc.call('computer.preview', { forAgents: true }).catch(() => undefined);
  return picture ? { frame: await framePicture(picture.dataUrl, region), closed: picture.closed } : {};
}

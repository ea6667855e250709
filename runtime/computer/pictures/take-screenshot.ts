import type { Box, PictureOf } from '../../../common/desktop/hands.ts';
import { OstrelError, throwBadRequest, throwUnavailable } from '../../../common/errors.ts';
import type { Services } from '../../services.ts';
import type { HelperClient } from '../helper/helper-client.ts';
import { systemName } from '../system-name.ts';
import { helperScreenshot, hostScreenshot, type Screenshot } from './screenshot.ts';

export interface ShotOptions {
  /** A screen, or all in one picture. */
  display?: number | 'all';
  window?: number;
  region?: PictureOf['region'];
  ocr?: boolean;
  maxEdge?: number;
  quality?: number;
  /** With what was on the screen meanwhile. */
  seen?: boolean;
  /** Places of the screen that become black, where the helper can do that. */
  cover?: Box[];
  /** The programs whose windows alone show, where the helper can do that. */
  open?: string[];
  signal?: AbortSignal;
}

interface Camera {
  services: Pick<Services, 'host' | 'clock' | 'log'>;
  helper: HelperClient;
  platform: NodeJS.Platform;
  /** Windows' protected desktop is out of reach. */
  isSecure(): boolean;
}

const usualEdge = 1600;

/** By the helper, which covers passwords, wherever there is one that takes pictures. */
export async function takeScreenshot(camera: Camera, options: ShotOptions): Promise<Screenshot> {
  const { services, helper, platform, isSecure } = camera;
  const { display, window, region, ocr, maxEdge = usualEdge } = options;
  const now = services.clock.now();
  if (region && !(region.width > 0 && region.height > 0)) throwBadRequest('region needs a positive width and height.');
  const byHost = () => hostScreenshot(services.host, display, maxEdge, now);
  if (platform === 'win32') {
    const wasSecure = isSecure();
    return helperScreenshot(helper, { ...options, maxEdge }, now).catch((error) => {
      const isGone = error instanceof OstrelError && error.code === 'unavailable';
      if (!isGone || wasSecure || isSecure() || window || region || !services.host.capture) throw error;
      services.log.warn('helper screenshot failed, using the host capture', { error: error.message });
      return byHost();
    });
  }
  const only = (what: string) =>
    throwUnavailable(`${what} only available on Windows for now (this PC runs ${systemName(platform)}).`);
  if (platform === 'linux') {
    if (ocr) only('Text recognition in screenshots is');
    const [shot, screens] = await Promise.all([
      helperScreenshot(helper, { ...options, maxEdge }, now),
      window || region ? [] : helper.call('screens', {}, options),
    ]);
    const listed = screens.map((screen) => ({ ...screen, primary: screen.primary === true }));
    return { ...shot, ...(listed.length > 1 && { screens: listed, shown: display ?? 0 }) };
  }
  if (window || region || ocr) only('Window, region and text-recognition screenshots are');
  return byHost();
}

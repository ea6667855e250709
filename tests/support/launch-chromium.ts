import { type Browser, chromium } from 'playwright-core';
import { findChromium } from '../../scripts/find-chromium.ts';

/** Chromium reads only the last `--disable-features`, so ours repeats what Playwright switches off. */
const offInPlaywright = [
  'AvoidUnnecessaryBeforeUnloadCheckSync',
  'DestroyProfileOnBrowserClose',
  'HttpsUpgrades',
  'HttpsFirstBalancedModeAutoEnable',
  'LensOverlay',
  'MediaRouter',
  'PaintHolding',
  'SuppressFullscreenFromUnfocusedView',
  'ThirdPartyStoragePartitioning',
  'AvoidCorsURLLoaderRestartOnRedirect',
  'OptimizationHints',
  'NetworkTimeServiceQuerying',
  'AimEnabled',
  'PreconnectToSearch',
];

/** Even headless, each new profile would load the address bar's popups, which costs more than opening our page. */
const ownPopups = ['WebUIOmniboxPopup', 'WebUIOmniboxAimPopup', 'WebUIOmniboxFullPopup', 'PreloadTopChromeWebUI'];

/** A process kept ready for the next page of a profile, which seldom comes. */
const spareProcess = 'SpareRendererForSitePerProcess';

export function launchChromium(executablePath = findChromium(), furtherArgs: string[] = []): Promise<Browser> {
  if (!executablePath) throw new Error('No Chromium or Chrome found. Install one, or set CHROMIUM to its path.');
  const args = [
    `--disable-features=${[...offInPlaywright, ...ownPopups, spareProcess]}`,
    '--use-fake-device-for-media-stream',
    // The headless shell needs to be told: a mini-app's frame has a process of its own, and who may listen is not asked.
    '--site-per-process',
    '--use-fake-ui-for-media-stream',
    ...furtherArgs,
  ];
  return chromium.launch({ executablePath, args });
}

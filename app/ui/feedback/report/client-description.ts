import { reportLimits } from '../../../../common/feedback/feedback-report.ts';
import { cutText } from '../../../../common/text/cut-text.ts';
import { presentTexts } from '../../../../common/text/present-texts.ts';
import { settingsValue } from '../../data/settings.ts';
import { isPcWindow } from '../../foundation/platform.ts';

interface ClientFacts {
  userAgent: string;
  pcWindow: boolean;
  width: number;
  height: number;
  pixelRatio?: number;
  language: string;
}

/** This window, for a report: its kind, size and language, and what the browser calls itself. */
export function clientDescription(): string {
  return describeClient({
    userAgent: navigator.userAgent,
    pcWindow: isPcWindow,
    width: innerWidth,
    height: innerHeight,
    pixelRatio: devicePixelRatio,
    language: settingsValue.peek()?.profile.language || navigator.language,
  });
}

export function describeClient({ userAgent, pcWindow, width, height, pixelRatio, language }: ClientFacts): string {
  const kind = androidApp(userAgent) ?? (pcWindow ? 'PC window' : 'browser');
  const scale = pixelRatio && pixelRatio !== 1 ? ` @${Number(pixelRatio.toFixed(2))}x` : '';
  const size = `${Math.round(width)}×${Math.round(height)}${scale}`;
  return cutText(presentTexts([kind, size, language.trim(), userAgent.trim()]).join(' · '), reportLimits.clientChars);
}

/** "TamselAndroid/2.1.0 (Android 14; Pixel 8)" */
function androidApp(userAgent: string): string | undefined {
  const [, version, facts = ''] = /TamselAndroid\/([\w.-]+)(?:\s*\(([^)]*)\))?/.exec(userAgent) ?? [];
  if (!version) return undefined;
  const [system, device] = facts.split(';').map((fact) => fact.trim());
  return presentTexts([`Android app ${version}`, system, device]).join(' · ');
}

import { dropUndefined } from '../../../../common/columns.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { styleValue } from '../../boot/theme.ts';
import { pageTheme } from '../../controls/markdown/diagram/diagram-view.tsx';
import { compactLayout } from '../../foundation/layout.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import type { DisplayMode } from './protocol.ts';

/** The answer to a frame's first request. */
export function greeting(frame: HTMLIFrameElement, mode: DisplayMode): JsonObject {
  return {
    protocolVersion: '2026-01-26',
    hostContext: hostContextOf(frame, mode),
    hostCapabilities: { openLinks: {}, serverTools: {} },
  };
}

export function hostContextOf(frame: HTMLIFrameElement, displayMode: DisplayMode): JsonObject {
  const maxHeight = displayMode === 'fullscreen' ? Math.max(200, innerHeight - 120) : undefined;
  return {
    theme: pageTheme(),
    styles: { variables: miniAppThemeTokens() },
    displayMode,
    platform: compactLayout.peek() ? 'mobile' : isPcWindow ? 'desktop' : 'web',
    containerDimensions: dropUndefined({ width: frame.clientWidth || undefined, maxHeight }),
    locale: navigator.language,
  };
}

const names =
  'bg surface fg muted border accent accent-fg success warning danger radius font mono space c1 c2 c3 c4 c5 c6'.split(
    ' ',
  );

/** The colours and measures that a mini-app is handed, by the names of their style variables. */
function miniAppThemeTokens(): Record<string, string> {
  const tokens = names.map((name) => [`--ot-${name}`, styleValue(`--ot-${name}`)]);
  return Object.fromEntries(tokens.filter(([, value]) => value));
}

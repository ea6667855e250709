import { dropUndefined } from '../../../../common/columns.ts';
import type { JsonObject } from '../../../../common/json.ts';
import { pageTheme } from '../../controls/markdown/diagram/diagram-view.tsx';
import { compactLayout } from '../../foundation/layout.ts';
import { isPcWindow } from '../../foundation/platform.ts';
import type { DisplayMode } from './protocol.ts';
import { miniAppThemeTokens } from './theme-tokens.ts';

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

import { playTime } from '../../../../../common/media/media-time.ts';
import type { MediaFacts } from '../../../../../common/records/media-entry.ts';
import { byteSizeText } from '../../../../../common/sizes.ts';
import { countOf } from '../../../../../common/text/cut-text.ts';
import { visibleName } from '../../../conversation/attachments/file-chip.tsx';
import { phoneSaveLimitText } from '../../../data/files/save-stored-file.ts';
import { onPhone } from '../../../foundation/layout.ts';
import { isPcWindow } from '../../../foundation/platform.ts';

export function mediaFactsText({ width, height, durationMs, pages, size }: MediaFacts & { size?: number }): string {
  return [
    width && height && `${width}×${height}`,
    durationMs && playTime(durationMs),
    pages && countOf(pages, 'page'),
    size !== undefined && byteSizeText(size),
  ]
    .filter(Boolean)
    .join(' · ');
}

export function nameAndFacts(file: MediaFacts & { name: string; size: number }): string {
  return [visibleName(file.name), mediaFactsText(file)].filter(Boolean).join(' · ');
}

export function mediaOpenHint(size: number): string {
  if (isPcWindow) return 'Open it with the button below.';
  return phoneSaveLimitText(size) || `${onPhone() ? 'Save it to your phone' : 'Download it'} to open it.`;
}

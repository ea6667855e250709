import { trimmed } from '../../../common/json.ts';
import type { RunItem } from '../../../common/records/run.ts';
import { brief } from '../../../common/text/cut-text.ts';

/** A tool call in a few words. */
export function activityStep({ name, data }: RunItem): string {
  return brief(trimmed(data.summary) || trimmed(data.title) || name || 'Tool', 200);
}

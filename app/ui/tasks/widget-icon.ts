import type { JsonObject } from '../../../common/json.ts';
import type { IconName } from '../controls/icon-names.ts';

const icons = new Map<unknown, IconName>([
  ['app', 'app-window'],
  ['approve', 'shield-check'],
  ['timer', 'clock'],
  ['upload', 'paperclip'],
  ['checklist', 'list-checks'],
  ['form', 'pencil-simple'],
  ['choice', 'chat-circle-dots'],
  ['review', 'magnifying-glass'],
]);

export function widgetIcon({ type, mode }: JsonObject): IconName {
  if (type === 'record') return mode === 'video' ? 'camera' : mode === 'screen' ? 'monitor' : 'microphone';
  return icons.get(type) ?? 'check-circle';
}

import { yesNoOptions } from '../../blocks/catalog/aliases.ts';
import { dropUndefined } from '../../columns.ts';
import { OstrelError } from '../../errors.ts';
import type { JsonObject } from '../../json.ts';

/** The widget of a to-do that the person switches to another kind; `text` is its title. */
export function widgetForKind(type: string, text: string, old: JsonObject = {}): JsonObject {
  return dropUndefined({ type, id: old.id, due: old.due, ...propsOf(type, text, old) });
}

function propsOf(type: string, text: string, { at, mode, src, options }: JsonObject): JsonObject {
  switch (type) {
    case 'timer':
      return { label: text, at };
    case 'record':
      return { mode: typeof mode === 'string' ? mode : 'audio', instructions: text };
    case 'upload':
      return { label: text };
    case 'approve':
      return { action: text };
    case 'review':
      return { src: typeof src === 'string' ? src : '', question: text };
    case 'checklist':
      return { items: text.split(/[,;]/).flatMap((item) => item.trim() || []) };
    case 'choice':
      return { question: text, options: Array.isArray(options) ? options : [...yesNoOptions] };
    case 'form':
      return { fields: [{ name: 'text', label: text, kind: 'longtext' }] };
    case 'confirm':
      return { instructions: text };
    default:
      throw new OstrelError('bad_request', 'Unknown widget type.', { details: { type } });
  }
}

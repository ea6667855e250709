import { isPlainObject, type JsonObject, trimmed } from '../../json.ts';
import { cutText } from '../../text/cut-text.ts';

const maxTitleChars = 120;
const listedInTitle = 2;

/** The title that a to-do takes from its widget. */
export function askTitle(widget: JsonObject): string {
  const { title, question, action, label, instructions } = widget;
  const own = [title, question, action, label, instructions].map(trimmed).find(Boolean);
  return cutText(own ?? (widget.script ? 'Record with teleprompter' : titleByType(widget)), maxTitleChars);
}

function titleByType(widget: JsonObject): string {
  switch (widget.type) {
    case 'record':
      return recordTitle(widget);
    case 'upload':
      return 'Upload files';
    case 'checklist':
      return shortList(widget.items, (item) => trimmed(isPlainObject(item) ? item.text : item)) || 'Checklist';
    case 'review':
      return 'Review';
    case 'form':
      return shortList(widget.fields, fieldLabel) || 'Fill in';
    default:
      return 'Confirm';
  }
}

function recordTitle({ video, fileId, mode }: JsonObject): string {
  if (video || fileId) return 'Record a voice-over';
  if (mode === 'video') return 'Record a video';
  return mode === 'screen' ? 'Record the screen' : 'Record audio';
}

function fieldLabel(field: unknown): string {
  return isPlainObject(field) ? trimmed(field.label) || trimmed(field.name) : '';
}

/** "Milk, Eggs +3". */
function shortList(entries: unknown, textOf: (entry: unknown) => string): string {
  const texts = Array.isArray(entries) ? entries.map(textOf).filter(Boolean) : [];
  const more = texts.length - listedInTitle;
  return texts.slice(0, listedInTitle).join(', ') + (more > 0 ? ` +${more}` : '');
}

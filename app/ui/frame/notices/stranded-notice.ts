import { countOf } from '../../../../common/text/cut-text.ts';
import { copyText } from '../../controls/copy-text.ts';
import { noticePriority, type StatusNotice } from '../../controls/notices/notices.ts';
import { dropStranded, strandedTexts } from '../../foundation/storage/stranded.ts';

export function strandedNotice(): StatusNotice | undefined {
  const texts = strandedTexts.value;
  if (texts.length === 0) return undefined;
  return {
    id: 'stranded',
    tone: 'warn',
    priority: noticePriority.request,
    text: `${countOf(texts.length, 'text was', 'texts were')} not sent: ${texts.length === 1 ? 'its chat' : 'their chats'} can no longer be found`,
    detail: texts.join('\n\n'),
    actions: [{ label: 'Copy', run: () => copyText(texts.join('\n\n')) }],
    onDismiss: dropStranded,
  };
}

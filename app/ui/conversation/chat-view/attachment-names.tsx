import './attachment-names.css';
import type { Attachment } from '../../../../common/records/message.ts';
import { Icon } from '../../controls/icon.tsx';

export function AttachmentNames({ attachments }: { attachments: readonly Attachment[] }) {
  if (attachments.length === 0) return null;
  return (
    <ul class="attachment-names">
      {attachments.map(({ fileId, name }) => (
        <li key={fileId}>
          <Icon name="paperclip" size={14} />
          <span class="ellipsis">{name}</span>
        </li>
      ))}
    </ul>
  );
}

import './message-actions.css';
import { CopyButton } from '../../../../controls/copy-button.tsx';
import { Icon } from '../../../../controls/icon.tsx';
import { fullTime, timeOfDay } from '../../../../controls/time-texts.ts';
import { isOwnLine, isSending, type Line } from '../../../../data/lines/line.ts';
import { Receipt } from './receipt.tsx';

/** The line under a message. The tools stand on its inner side, where their coming and going moves nothing. */
export function MessageActions({ message }: { message: Line }) {
  const { body, state, silent, priority, meta, createdAt, editedAt } = message;
  const own = isOwnLine(message);
  const tools = body.trim() && state !== 'streaming' && !isSending(message) && <CopyButton text={body} />;
  return (
    <footer class="message-actions">
      {own && tools}
      {priority === 'important' && <Icon class="important-mark" name="warning-circle" size={13} title="Important" />}
      {silent && <Icon name="bell-slash" size={13} title="Silent" />}
      {meta.via === 'schedule' && <Icon name="clock" size={13} title="Scheduled" />}
      <time title={fullTime(createdAt)}>{timeOfDay(createdAt)}</time>
      {editedAt !== undefined && <span title={`Edited ${fullTime(editedAt)}`}>edited</span>}
      {own ? <Receipt message={message} /> : tools}
    </footer>
  );
}

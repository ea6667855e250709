import type { Message } from '../../common/records/message.ts';
import type { Services } from '../services.ts';
import { blockFileIds } from './block-file-refs.ts';
import { mediaKindOf } from './facts/file-types.ts';
import { MediaRepo } from './media-repo.ts';
import { FileRepo } from './store/file-repo.ts';

/** Makes the files of a line media of its chat, unless they belong to another one already. */
export function linkMessage({ db, clock }: Services, line: Message): void {
  const { conversationId, attachments, kind, state, body } = line;
  const shown = kind === 'text' && state === 'final' ? blockFileIds(body) : [];
  const media = new MediaRepo(db);
  const now = clock.now();
  for (const fileId of [...attachments.map((attachment) => attachment.fileId), ...shown]) {
    const file = new FileRepo(db).get(fileId);
    if (file && !media.insert({ ...file, fileId, conversationId, kind: mediaKindOf(file.mime) }, now)) {
      media.link(fileId, conversationId, now);
    }
  }
}

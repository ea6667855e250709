import { throwBadRequest } from '../../../common/errors.ts';
import type { JsonObject } from '../../../common/json.ts';
import { mebibyte } from '../../../common/sizes.ts';
import { fileIdOfRef } from '../../media/blocks/agent-attachments.ts';
import { filesOfTurn } from '../../media/blocks/files-of-turn.ts';
import { attachmentFileIds } from '../../org/chats/files/line-files.ts';
import type { Services } from '../../services.ts';
import type { ToolContext } from '../../tools/tool-context.ts';
import type { MailFile } from '../mail/mime/file-part.ts';
import { type LetterText, letterText } from '../mail/mime/letter-text.ts';
import { maxLetterFiles } from '../mail/rules/mail-params.ts';

/** Most mail servers take no more. */
const maxBytes = 25 * mebibyte;

/** Puts the files themselves into the place of their names. A letter that would lack one is not sent. */
export async function withMailFiles(args: JsonObject, context: ToolContext): Promise<JsonObject> {
  const refs = refsIn(args);
  if (refs.length === 0) return args;
  const { services, agent, runId } = context;
  const since = services.clock.now();
  if (refs.length > maxLetterFiles) throwBadRequest(`Nothing was sent: a mail takes at most ${maxLetterFiles} files.`);
  const { attachments, errors } = await filesOfTurn(services, { agentId: agent.id, runId, mayRead: true }, refs);
  try {
    if (errors.length > 0) throwBadRequest(`Nothing was sent: ${errors.join(' ')}`);
    const size = attachments.reduce((sum, file) => sum + file.size, 0);
    if (size > maxBytes) throwBadRequest('Nothing was sent: the files are larger than 25 MB together.');
    const files: MailFile[] = [];
    for (const { fileId, name, mime } of attachments) {
      files.push({ name, type: mime, bytes: await services.files.read(fileId) });
    }
    return { ...args, files };
  } finally {
    // The letter has the bytes. A file that was in the store before is the company's own.
    const isCopy = (id: string) => (services.files.get(id)?.createdAt ?? 0) >= since;
    services.files.reclaim(attachmentFileIds(attachments).filter(isCopy));
  }
}

/**
 * The arguments as a person reads them: stored files by their names, before the letter, which may be long. The letter that
 * is answered, marked or moved stands above them by its own head.
 */
export function shownLetter(args: JsonObject, { files, paths }: Services): JsonObject & { text?: LetterText } {
  const nameOf = (ref: string) => files.get(fileIdOfRef(paths, ref))?.name ?? ref;
  const refs = refsIn(args);
  const { files: _, id: __, replyTo: ___, ...letter } = args;
  const text = typeof letter.text === 'string' && { text: letterText(letter.text) };
  return { ...(refs.length > 0 && { files: refs.map(nameOf).join(', ') }), ...letter, ...text };
}

function refsIn({ files = [] }: JsonObject): string[] {
  return [files].flat().map(String);
}

import type { RefObject } from 'preact';
import type { Draft } from '../../../data/drafts/draft.ts';
import { draftOf, updateDraft } from '../../../data/drafts/drafts.ts';
import { LazyComposerAttachments, LazySecretChips } from '../../attachments/lazy-attachments.ts';
import { ReplyQuote } from '../../reply-quote.tsx';
import { uploadsInto } from './attach-files.ts';

interface ComposerExtrasProps {
  chatId: string;
  field: RefObject<HTMLTextAreaElement | null>;
  onRemoved(): void;
}

/** What goes with the text: the line it replies to, secrets and files. */
export function ComposerExtras({ chatId, field, onRemoved }: ComposerExtrasProps) {
  const { replyTo, secrets, attachments } = draftOf(chatId);
  const uploading = uploadsInto(chatId).list.value;

  function remove(changes: Partial<Draft>): void {
    updateDraft(chatId, changes);
    onRemoved();
  }

  return (
    <>
      {replyTo && (
        <ReplyQuote conversationId={chatId} messageId={replyTo} onCancel={() => remove({ replyTo: undefined })} />
      )}
      {secrets.length > 0 && (
        <LazySecretChips
          ids={secrets}
          onRemove={(removed) => remove({ secrets: secrets.filter((id) => id !== removed) })}
        />
      )}
      {attachments.length + uploading.length > 0 && (
        <LazyComposerAttachments
          attachments={attachments}
          uploading={uploading}
          onRemove={(removed) => remove({ attachments: attachments.filter(({ fileId }) => fileId !== removed) })}
          onTranscribe={async (recording) => {
            const { retryRecording } = await import('../../../voice/dictation/transcribe-attachment.ts');
            await retryRecording(chatId, recording, field.current);
          }}
        />
      )}
    </>
  );
}

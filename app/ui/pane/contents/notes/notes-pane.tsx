import { useEffect, useLayoutEffect, useState } from 'preact/hooks';
import type { ParamsOf } from '../../../../../common/methods/methods.ts';
import type { ChatNotes } from '../../../../../common/records/chat-notes.ts';
import { maxNotesLength } from '../../../../../common/records/chat-notes.ts';
import { tooLongText } from '../../../../../common/text/too-long.ts';
import { classes } from '../../../controls/classes.ts';
import { listen } from '../../../controls/listen.ts';
import { toastError } from '../../../controls/notices/toasts.ts';
import { shortTime } from '../../../controls/time-texts.ts';
import { chatsById, currentChatId } from '../../../data/chats/chat-store.ts';
import { chatTitle } from '../../../data/chats/chat-title.ts';
import { authorName } from '../../../data/organisation.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { failedWith } from '../../../foundation/link/rpc-error.ts';
import { canCall, session } from '../../../foundation/link/session.ts';
import { notesAsk } from '../../tabs/tab-asks.ts';
import type { PanelTab } from '../../tabs/workspace-tab.ts';
import { HeldModels } from '../held-models.ts';
import { PaneNote, PaneWaiting } from '../pane-content.tsx';
import { onSaveKey, PaneEditor } from '../pane-editor.tsx';
import { useChatTopic } from '../use-chat-topic.ts';
import type { NotesState } from './notes-autosave.ts';
import { NotesAutosave } from './notes-autosave.ts';

const models = new HeldModels<NotesAutosave>(async (notes) => {
  await notes.flush();
  if (notes.unsaved) throw new Error('The notes are not saved yet.');
});

// What could not be saved while the link was down goes out now, also when its pane is closed.
const resume = () => {
  for (const notes of models.all()) void notes.resume();
};
rpc.onOpen(resume);
// On a member's PC, the notes of the company's chats are on the company's.
rpc.on('device.upserted', ({ status }) => status === 'online' && resume());
rpc.on('notes.updated', ({ conversationId, version }) => models.get(conversationId)?.changed(version));

export function NotesPane({ tab: { conversationId } }: { tab: PanelTab<'notes'> }) {
  const unavailable = session.value && !canCall('notes.get');
  return (
    <div class="pane-content">
      {unavailable ? (
        <PaneNote text="Notes are not available on this connection." />
      ) : (
        <NotesEditor conversationId={conversationId} />
      )}
    </div>
  );
}

function NotesEditor({ conversationId }: { conversationId: string }) {
  const [{ model: notes, release }] = useState(() =>
    models.hold(
      conversationId,
      () =>
        new NotesAutosave({
          get: () => rpc.call('notes.get', { conversationId }),
          save: (text, onlyOver) => saveNotes({ conversationId, text, onlyOver }),
        }),
    ),
  );
  useChatTopic(conversationId);
  useLayoutEffect(() => {
    void (notes.unsaved ? notes.flush() : notes.load());
    return () => void notes.flush().then(() => leave(notes, release));
  }, []);
  useEffect(() => listen(document, 'visibilitychange', () => notes.flush()), []);

  const state = notes.state.value;
  const takesFocus = notesAsk.value === conversationId;
  useLayoutEffect(() => void (takesFocus && state.loaded && (notesAsk.value = null)), [takesFocus, state.loaded]);
  if (!state.loaded) return <PaneWaiting label="Loading notes" error={state.error} />;
  // Kept beside every chat, they would be taken for those of the chat on screen.
  const chat = chatsById.get(conversationId);
  const elsewhere = conversationId !== currentChatId.value && `“${chat ? chatTitle(chat) : 'another chat'}”`;
  const tooLong = tooLongText(notes.text.value, maxNotesLength);
  return (
    <>
      <PaneEditor
        aria-label="Notes"
        placeholder={elsewhere ? `Notes for everyone in ${elsewhere}` : 'Notes for everyone in this chat'}
        spellcheck
        readOnly={!canCall('notes.save')}
        text={notes.text}
        takesFocus={takesFocus}
        onEdit={(text) => notes.edit(text)}
        onFocus={() => notes.unsaved || notes.load()}
        onBlur={() => notes.flush()}
        onKeyDown={onSaveKey(() => notes.flush())}
      />
      <footer class={classes((state.error || tooLong) && 'failed')}>
        <small role="status">
          {elsewhere && `Notes of ${elsewhere} · `}
          {tooLong ? `Not saved: ${tooLong}` : notesStatusText(state)}
        </small>
      </footer>
    </>
  );
}

async function saveNotes({ onlyOver, ...notes }: ParamsOf<'notes.save'>): Promise<ChatNotes> {
  try {
    return await rpc.call('notes.save', { ...notes, onlyOver });
  } catch (error) {
    // A PC of an older version takes the text alone.
    if (failedWith(error, 'bad_request')) return rpc.call('notes.save', notes);
    throw error;
  }
}

function leave(notes: NotesAutosave, release: () => void): void {
  const { dirty, error } = notes.state.peek();
  if (dirty && error) toastError(error, 'Notes not saved yet');
  release();
}

function notesStatusText({ error, saving, dirty, version, updatedBy = '', updatedAt }: NotesState): string {
  if (error) return error;
  if (saving || dirty) return 'Saving…';
  if (version === 0) return 'Everyone in this chat can edit these notes.';
  return `Updated by ${authorName(updatedBy)}${updatedAt ? ` · ${shortTime(updatedAt)}` : ''}`;
}

import { useState } from 'preact/hooks';
import { Button } from '../../../controls/button.tsx';
import { TextInput } from '../../../controls/fields/text-field.tsx';
import { Dialog } from '../../../controls/layers/dialog.tsx';
import { DialogActions } from '../../../controls/layers/dialog-actions.tsx';
import { Rows } from '../../../controls/layout/rows.tsx';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { saveSettings } from '../../save-settings.ts';
import { settingLabel } from '../../setting-rows.ts';
import { canEditSettings } from '../../settings-lock.ts';

const purpose = 'Names and terms speech recognition should know';
const longestWord = 80;
const mostWords = 1000;

export function LearnedWordsRow({ words }: { words: readonly string[] }) {
  const [open, setOpen] = useState(false);
  const editable = canEditSettings();
  const close = () => setOpen(false);
  return (
    <SettingsRow label={`${settingLabel('voice.vocabulary')} (${words.length})`} hint={purpose}>
      <Button disabled={!editable} onClick={() => setOpen(true)}>
        Edit
      </Button>
      <Dialog open={open && editable} width={640} title={settingLabel('voice.vocabulary')} onClose={close}>
        <LearnedWordsEditor words={words} />
        <DialogActions>
          <Button large variant="primary" onClick={close}>
            Done
          </Button>
        </DialogActions>
      </Dialog>
    </SettingsRow>
  );
}

function LearnedWordsEditor({ words }: { words: readonly string[] }) {
  const [word, setWord] = useState('');
  const save = (vocabulary: string[]) => saveSettings({ voice: { vocabulary } });

  function add(event: Event): void {
    event.preventDefault();
    if (!word.trim()) return;
    void save(mergeWords(words, [word]));
    setWord('');
  }

  return (
    <div class="stack">
      <p class="muted">{purpose}</p>
      <form class="line" onSubmit={add}>
        <TextInput
          class="grow"
          aria-label="Term"
          placeholder="Term"
          maxChars={longestWord}
          autofocus
          value={word}
          onChange={setWord}
        />
        <Button large type="submit" disabled={!word.trim()}>
          Add
        </Button>
      </form>
      {words.length === 0 && <p class="muted">No words yet</p>}
      <section aria-label="Word list">
        <Rows>
          {words.map((term) => (
            <SettingsRow key={term} label={term}>
              <Button aria-label={`Remove ${term}`} onClick={() => save(words.filter((other) => other !== term))}>
                Remove
              </Button>
            </SettingsRow>
          ))}
        </Rows>
      </section>
    </div>
  );
}

/** A word that is learned again moves to the end, in its new form. */
export function mergeWords(words: readonly string[], added: readonly string[]): string[] {
  const kept = new Map<string, string>();
  for (const word of added.map(clean)) {
    const key = word.toLowerCase();
    if (word && word.length <= longestWord && !kept.has(key)) kept.set(key, word);
  }
  const others = words.filter((word) => !kept.has(clean(word).toLowerCase()));
  return [...others, ...kept.values()].slice(-mostWords);
}

function clean(word: string): string {
  return word.replace(/[\s\u0000-\u001f]+/g, ' ').trim();
}

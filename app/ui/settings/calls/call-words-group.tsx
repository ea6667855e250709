import { callWords } from '../../../../common/calls/call-constants.ts';
import { SettingsInput } from '../../controls/fields/settings-input.tsx';
import { SettingsGroup } from '../../controls/layout/group.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { canEditSettings } from '../settings-lock.ts';
import { saveCallSettings } from './save-call-settings.ts';

interface CallWords {
  stopWords?: readonly string[];
  resumeWords?: readonly string[];
}

/** What stops the agents' work by voice, and lets it go on. */
export function CallWordsGroup(chosen: CallWords) {
  const { stop, resume } = callWords(chosen);
  const field = (label: string, words: readonly string[], save: (words: string[] | null) => unknown) => (
    <SettingsInput
      class="wide"
      label={label}
      value={words.join(', ')}
      disabled={!canEditSettings()}
      onCommit={(text) => save(wordsOf(text))}
    />
  );
  return (
    <SettingsGroup
      title="Stop words"
      hint="Say one of these in a call, on its own, and the agents' work stops. Then explain; a continue word lets them go on."
    >
      <SettingsRow stack label="Stop">
        {field('Stop words', stop, (words) => saveCallSettings({ stopWords: words }))}
      </SettingsRow>
      <SettingsRow
        stack
        label="Continue"
        below={<small>Separate words with commas. Empty: the built-in German and English words again.</small>}
      >
        {field('Continue words', resume, (words) => saveCallSettings({ resumeWords: words }))}
      </SettingsRow>
    </SettingsGroup>
  );
}

/** Nothing goes back to the built-in ones. */
function wordsOf(text: string): string[] | null {
  const words = text.split(',').flatMap((word) => word.trim() || []);
  return words.length > 0 ? words : null;
}

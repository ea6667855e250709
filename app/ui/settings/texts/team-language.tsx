import type { AiLanguage } from '../../../../common/settings/choices.ts';
import { Segmented } from '../../controls/choices/segmented.tsx';
import { Rows } from '../../controls/layout/rows.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { saveSettings } from '../save-settings.ts';
import { canEditSettings } from '../settings-lock.ts';

const languages: { value: AiLanguage; label: string }[] = [
  { value: 'same', label: 'Same as with you' },
  { value: 'english', label: 'English inside the team' },
];

export function TeamLanguage({ language }: { language: AiLanguage }) {
  return (
    <Rows>
      <SettingsRow label="Team language">
        <Segmented
          label="Team language"
          value={language}
          options={languages}
          disabled={!canEditSettings()}
          onChange={(chosen) => saveSettings({ ai: { language: chosen } })}
        />
      </SettingsRow>
    </Rows>
  );
}

import { useEffect, useRef } from 'preact/hooks';
import { aiSettings } from '../../../../common/settings/section-readers.ts';
import { Loading } from '../../controls/empty-state.tsx';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { Group } from '../../controls/layout/group.tsx';
import { settingsValue } from '../../data/settings.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canEditSettings, settingsLockNote } from '../settings-lock.ts';
import { CompanyText } from './company-text.tsx';
import { PartsAtOnce } from './parts-at-once.tsx';
import { TeamLanguage } from './team-language.tsx';
import { TextUpdates } from './text-updates.tsx';

export function TextsPage() {
  const { language, partsAtOnce } = aiSettings(settingsValue.value ?? undefined);
  const { data: texts = [], error, loading, reload } = useLoad(() => rpc.call('texts.company'), []);
  const lockNote = canEditSettings() ? '' : `${settingsLockNote()}. `;

  // The standard text about the language follows the choice. The editors stay on screen meanwhile.
  const shownFor = useRef(language);
  useEffect(() => {
    if (shownFor.current !== language) void reload();
    shownFor.current = language;
  }, [language]);

  const text = (id: string, rows: number, collapsed?: boolean) => {
    const entry = texts.find((one) => one.id === id);
    if (!entry) return loading && <Loading />;
    return <CompanyText entry={entry} rows={rows} collapsed={collapsed} onSaved={reload} />;
  };

  return (
    <>
      <Group
        title="How agents work – your own lines"
        hint={`${lockNote}Every agent reads the Tamsel standard below in every turn; it gets better with Tamsel's updates. What you write here stands under it in every agent's prompt and adds to it – e.g. which model should lead, or what your team always checks. Leave it empty to use only the standard.`}
      >
        {text('company-how', 6)}
      </Group>
      <Group
        title="How your team works"
        hint={`${lockNote}Every agent starts from this text. Placeholders like {{user_name}} are filled in for each agent; {{#leads}}…{{/leads}} parts are only for agents who lead others, {{#trust}}…{{/trust}} only in Trust AI mode.`}
      >
        {error && (
          <small role="alert" class="toned tone-error">
            {error}
          </small>
        )}
        {text('how', 18, true)}
      </Group>
      <Group
        title="Language"
        hint={`${lockNote}Your agents read this in every turn. If neither fits, write it in your own words, e.g. that Maria reads German best and technical terms may stay English.`}
      >
        <TeamLanguage language={language} />
        {text('language', 5)}
      </Group>
      <PartsAtOnce count={partsAtOnce} />
      <TextUpdates />
    </>
  );
}

import { useEffect, useRef } from 'preact/hooks';
import { clamp } from '../../../../common/clamp.ts';
import type { TextEntry } from '../../../../common/records/text-entry.ts';
import type { AiLanguage } from '../../../../common/settings/choices.ts';
import { aiSettings } from '../../../../common/settings/section-readers.ts';
import { partsAtOnceRange } from '../../../../common/settings/settings.ts';
import { Button } from '../../controls/button.tsx';
import { Segmented } from '../../controls/choices/segmented.tsx';
import { Loading } from '../../controls/empty-state.tsx';
import { PxStepper } from '../../controls/fields/px-stepper.tsx';
import { useBusyAction } from '../../controls/hooks/use-busy-action.ts';
import { useLoad } from '../../controls/hooks/use-load.ts';
import { Group, SettingsGroup } from '../../controls/layout/group.tsx';
import { Rows } from '../../controls/layout/rows.tsx';
import { SettingsRow } from '../../controls/layout/settings-row.tsx';
import { runOrNotify } from '../../controls/notices/toasts.ts';
import { relativeTime } from '../../controls/time-texts.ts';
import { settingsValue } from '../../data/settings.ts';
import { rpc } from '../../foundation/link/rpc.ts';
import { canCall } from '../../foundation/link/session.ts';
import { pcText } from '../../foundation/pc-text.ts';
import { standardSource } from '../../team/agent/prompt/standard-source.ts';
import { TextEditor } from '../../team/agent/prompt/text-editor.tsx';
import { saveSettings } from '../save-settings.ts';
import { settingLabel } from '../setting-rows.ts';
import { canEditSettings, settingsLockNote } from '../settings-lock.ts';

const backLabels: Record<string, string> = {
  how: 'Back to the Tamsel standard',
  'company-how': 'Remove our lines',
};

const { min, max } = partsAtOnceRange;

const languages: { value: AiLanguage; label: string }[] = [
  { value: 'same', label: 'Same as with you' },
  { value: 'english', label: 'English inside the team' },
];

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

interface CompanyTextProps {
  entry: TextEntry;
  rows: number;
  collapsed?: boolean;
  onSaved(): Promise<unknown>;
}

function CompanyText({ entry, rows, collapsed, onSaved }: CompanyTextProps) {
  const { id, title, level, text } = entry;

  async function save(next: string | null, over?: string): Promise<boolean> {
    const call = { id, text: next, over };
    const saved = await runOrNotify(() => rpc.call('texts.setCompany', call), 'Could not save the text');
    // No event tells of a file edited by hand.
    await onSaved();
    return saved !== undefined;
  }

  return (
    <div class="stack">
      <small>{sourceLine(entry)}</small>
      <TextEditor
        id={`company:${id}`}
        text={text}
        editable={canEditSettings() && canCall('texts.setCompany')}
        collapsed={collapsed}
        rows={rows}
        label={title}
        editLabel="Edit for the whole team"
        saveLabel="Save for the whole team"
        backLabel={level === 'company' ? (backLabels[id] ?? 'Back to the standard') : undefined}
        onSave={save}
      />
    </div>
  );
}

function sourceLine(entry: TextEntry): string {
  if (entry.level !== 'standard') return "Your company's own version";
  if (!entry.standard) return 'None yet – every agent reads the Tamsel standard alone';
  return standardSource(entry) ?? 'Tamsel standard';
}

function PartsAtOnce({ count }: { count: number }) {
  function commit(wanted: number): number {
    const next = canEditSettings() ? clamp(Math.round(wanted), min, max) : count;
    if (next !== count) void saveSettings({ ai: { partsAtOnce: next } });
    return next;
  }

  return (
    <SettingsGroup
      title="Parts at once"
      hint={pcText(
        'An agent can split its work into parts of itself that run side by side. This many run at once per agent (1–100); more wait for one to end. Each part is its own AI session: while this PC is low on memory, a part waits before it starts.',
      )}
    >
      <SettingsRow label={settingLabel('ai.partsAtOnce')}>
        <PxStepper label={settingLabel('ai.partsAtOnce')} value={count} min={min} max={max} unit="" onCommit={commit} />
      </SettingsRow>
    </SettingsGroup>
  );
}

function TeamLanguage({ language }: { language: AiLanguage }) {
  return (
    <Rows>
      <SettingsRow label={settingLabel('ai.language')}>
        <Segmented
          label={settingLabel('ai.language')}
          value={language}
          options={languages}
          disabled={!canEditSettings()}
          onChange={(chosen) => saveSettings({ ai: { language: chosen } })}
        />
      </SettingsRow>
    </Rows>
  );
}

function TextUpdates() {
  const { data: feed, error: readError, setData } = useLoad(() => rpc.call('texts.feed'), []);
  const [busy, run] = useBusyAction();
  const error = feed?.error ?? readError;

  async function check(): Promise<void> {
    const checked = await run(() => rpc.call('texts.check'), 'Could not check for updates');
    if (checked) setData(checked);
  }

  return (
    <SettingsGroup
      title="Updates from Tamsel"
      hint="Tamsel fetches improved AI texts from GitHub by itself – no app update needed. A text you or an agent changed stays; the agent gets the changed lines and decides."
    >
      <SettingsRow
        label="Last check"
        hint={feed?.checkedAt ? relativeTime(feed.checkedAt) : !error && 'Not checked yet'}
      >
        <Button busy={busy} disabled={!canEditSettings() || !canCall('texts.check')} onClick={check}>
          Check now
        </Button>
      </SettingsRow>
      {error && <SettingsRow label="The last check did not work" hint={error} />}
      {feed && (
        <SettingsRow
          label="Texts from Tamsel in use"
          hint={
            feed.texts.length > 0
              ? feed.texts.map(({ rel, v }) => <div key={rel}>{`${rel} – version ${v}`}</div>)
              : "None newer than this app's own"
          }
        />
      )}
      {feed?.tasks.map(({ rel, title, date, given }) => (
        <SettingsRow
          key={rel}
          label={title}
          hint={`${date} · ${given ? `given to the Manager ${relativeTime(given)}` : 'waiting'}`}
        />
      ))}
    </SettingsGroup>
  );
}

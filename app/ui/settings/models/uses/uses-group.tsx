import './uses-group.css';
import { signal } from '@preact/signals';
import { useEffect } from 'preact/hooks';
import { billingClass } from '../../../../../common/models/accounts/billing-class.ts';
import { paidUseBlocked } from '../../../../../common/models/accounts/team-readiness.ts';
import type { SpeechModelOffer } from '../../../../../common/models/speech-model-offers.ts';
import type { Account } from '../../../../../common/records/account.ts';
import type { ModelUseEntry } from '../../../../../common/records/model-use-entry.ts';
import type { CostMode } from '../../../../../common/settings/choices.ts';
import type { Settings } from '../../../../../common/settings/settings.ts';
import { countOf } from '../../../../../common/text/cut-text.ts';
import { Button } from '../../../controls/button.tsx';
import type { Choice } from '../../../controls/choices/arrow-choice.ts';
import { Segmented } from '../../../controls/choices/segmented.tsx';
import { Switch } from '../../../controls/choices/switch.tsx';
import { useLoad } from '../../../controls/hooks/use-load.ts';
import { SettingsGroup } from '../../../controls/layout/group.tsx';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import { runOrNotify } from '../../../controls/notices/toasts.ts';
import { accountList, modelList } from '../../../data/models.ts';
import { useNewestModels } from '../../../data/newest-models.ts';
import { settingsValue, updateSettings } from '../../../data/settings.ts';
import {
  localSpeechModels,
  pullLocalModel,
  refreshLocalModels,
  speechModelRevision,
  speechPulls,
  watchSpeechPulls,
} from '../../../data/speech-models.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { settingsQuery } from '../../search/settings-query.ts';
import { PaidUseRow } from '../paid-use-row.tsx';
import { UseRow } from './use-row.tsx';
import { UseStateDot } from './use-state-dot.tsx';

const costModeOptions: Choice<CostMode>[] = [
  { value: 'best', label: 'Best' },
  { value: 'balanced', label: 'Balanced' },
  { value: 'economy', label: 'Cheaper' },
];

const advancedOpen = signal(false);

export function UsesGroup() {
  const settings = settingsValue.value;
  const [accounts, models] = [accountList.value, modelList.value];
  useNewestModels();
  const speechModels = localSpeechModels.value?.models ?? [];
  const { data: entries, error, reload } = useLoad(() => rpc.call('models.uses', {}), []);
  useEffect(() => void reload(), [accounts, models, settings?.routing, settings?.voice, speechModelRevision.value]);
  useEffect(() => {
    watchSpeechPulls();
    void refreshLocalModels();
  }, []);
  if (!settings) return null;

  const { state, text } = usesSummary(entries);
  const advanced = advancedOpen.value || settingsQuery.value.trim() !== '';
  return (
    <SettingsGroup id="settings-uses" title="Uses" hint={!entries && error}>
      <SettingsRow
        label={
          <>
            <UseStateDot state={state} />
            {text}
          </>
        }
        hint="Which model each use takes is chosen automatically"
      >
        <Button
          icon={advanced ? 'caret-down' : 'caret-right'}
          aria-expanded={advanced}
          onClick={() => (advancedOpen.value = !advancedOpen.value)}
        >
          Advanced
        </Button>
      </SettingsRow>
      {paidUseBlocked(accounts, settings.routing) ? (
        <PaidUseRow />
      ) : (
        <PaidUseSwitch accounts={accounts} routing={settings.routing} />
      )}
      {failedDownloads(speechModels).map(({ id, label, use, error }) => (
        <SettingsRow
          key={id}
          label={`The model for ${use} was not downloaded`}
          hint={[label, error].filter(Boolean).join(' · ')}
        >
          {canCall('voice.pullLocal') && <Button onClick={() => void pullLocalModel(id)}>Try again</Button>}
        </SettingsRow>
      ))}
      {advanced &&
        entries?.map((entry) => (
          <UseRow key={entry.use} entry={entry} facts={{ accounts, models, speechModels, settings }} />
        ))}
      {advanced && (
        <SettingsRow label="Model choice" hint="What counts when the app picks among several models">
          <Segmented
            label="Model choice"
            value={settings.routing.costMode}
            options={costModeOptions}
            disabled={!canCall('settings.update')}
            onChange={(costMode) => runOrNotify(() => updateSettings({ routing: { costMode } }), 'Could not save')}
          />
        </SettingsRow>
      )}
    </SettingsGroup>
  );
}

const usesOfSpeech: Record<SpeechModelOffer['purpose'], string> = {
  stt: 'dictation',
  tts: 'reading aloud',
  vad: 'noticing speech',
  tagging: 'telling sounds apart',
};

function failedDownloads(models: readonly SpeechModelOffer[]) {
  return models.flatMap(({ id, label, purpose, installed }) => {
    const pull = speechPulls.value.get(id);
    return pull?.state === 'failed' && !installed ? [{ id, label, use: usesOfSpeech[purpose], error: pull.error }] : [];
  });
}

function usesSummary(entries: ModelUseEntry[] | undefined): { state?: ModelUseEntry['state']; text: string } {
  if (!entries) return { text: 'Checking models' };
  if (entries.find(({ use }) => use === 'work')?.state !== 'ready')
    return { state: 'setup', text: 'Models need one step' };
  const waiting = entries.filter(({ state }) => state === 'setup').length;
  const more = waiting > 0 ? ` · ${countOf(waiting, 'more use needs', 'more uses need')} one step` : '';
  return { state: 'ready', text: `Models work${more}` };
}

interface PaidUseSwitchProps {
  accounts: readonly Account[];
  routing: Settings['routing'];
}

/** Takes back what "Allow" and "Yes" gave elsewhere. Left out where nothing could cost money. */
function PaidUseSwitch({ accounts, routing: { allowPaidFallback: on } }: PaidUseSwitchProps) {
  if (!on && accounts.every((account) => billingClass(account) === 'free')) return null;
  const allow = (allowPaidFallback: boolean) =>
    runOrNotify(() => updateSettings({ routing: { allowPaidFallback } }), 'Could not save');
  return (
    <SettingsRow
      label="Paid use"
      hint="Agents may work at extra cost, such as over an API key that is billed per use – otherwise that work waits"
    >
      <Switch label="Paid use" checked={on} disabled={!canCall('settings.update')} onChange={allow} />
    </SettingsRow>
  );
}

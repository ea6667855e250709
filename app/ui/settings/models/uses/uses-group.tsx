import './uses-group.css';
import { signal } from '@preact/signals';
import { useEffect, useLayoutEffect, useRef, useState } from 'preact/hooks';
import { billingClass } from '../../../../../common/models/accounts/billing-class.ts';
import { paidUseBlocked } from '../../../../../common/models/accounts/team-readiness.ts';
import { type ModelUse, modelUseTexts } from '../../../../../common/models/model-uses.ts';
import { routingForUse } from '../../../../../common/models/routing-for-use.ts';
import type { SpeechModelOffer } from '../../../../../common/models/speech-model-offers.ts';
import type { Account } from '../../../../../common/records/account.ts';
import type { ModelUseEntry, SetupAction } from '../../../../../common/records/model-use-entry.ts';
import type { CostMode } from '../../../../../common/settings/choices.ts';
import type { Settings } from '../../../../../common/settings/settings.ts';
import { countOf } from '../../../../../common/text/cut-text.ts';
import { Button } from '../../../controls/button.tsx';
import type { Choice } from '../../../controls/choices/arrow-choice.ts';
import { Segmented } from '../../../controls/choices/segmented.tsx';
import { Switch } from '../../../controls/choices/switch.tsx';
import { writeClipboard } from '../../../controls/clipboard.ts';
import { leaveOnEnter } from '../../../controls/fields/settings-input.tsx';
import { TextInput } from '../../../controls/fields/text-field.tsx';
import { useLoad } from '../../../controls/hooks/use-load.ts';
import { SettingsGroup } from '../../../controls/layout/group.tsx';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import type { MenuSection } from '../../../controls/menus/menu-sections.ts';
import { runOrNotify, showToast } from '../../../controls/notices/toasts.ts';
import { Select } from '../../../controls/select/select.tsx';
import { accountList, modelList } from '../../../data/models.ts';
import { useNewestModels } from '../../../data/newest-models.ts';
import { settingsValue, updateSettings } from '../../../data/settings.ts';
import {
  chooseLocalModel,
  localSpeechModels,
  pullLocalModel,
  refreshLocalModels,
  speechModelRevision,
  speechPulls,
  watchSpeechPulls,
} from '../../../data/speech-models.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { pcText } from '../../../foundation/pc-text.ts';
import { askManager } from '../../../tasks/ask-manager.ts';
import { settingsQuery } from '../../search/settings-query.ts';
import { settingLabel } from '../../setting-rows.ts';
import { soughtRow, useSoughtRow } from '../../sought-row.ts';
import { findAccount } from '../accounts/account-actions.ts';
import { askWhoseModel } from '../accounts/own-server.ts';
import { PaidUseRow } from '../paid-use-row.tsx';
import { downloadOf, thisPcValue } from './local-models.ts';
import {
  modelOptions,
  otherModel,
  providerOfEntry,
  providerOptions,
  routingKeyOf,
  storedValue,
  type UseFacts,
} from './use-options.ts';

const costModeOptions: Choice<CostMode>[] = [
  { value: 'best', label: 'Best' },
  { value: 'balanced', label: 'Balanced' },
  { value: 'economy', label: 'Cheaper' },
];

const advancedOpen = signal(false);

const dotLooks = {
  ready: { title: 'Ready', tone: 'ok' },
  setup: { title: 'Needs one step', tone: 'warn' },
  off: { title: 'Off', tone: 'default' },
};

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
  const sought = soughtRow.value;
  useLayoutEffect(() => {
    if (sought) advancedOpen.value = true;
  }, [sought]);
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
        <SettingsRow
          label={settingLabel('routing.costMode')}
          hint="What counts when the app picks among several models"
        >
          <Segmented
            label={settingLabel('routing.costMode')}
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
      label={settingLabel('routing.allowPaidFallback')}
      hint="Agents may work at extra cost, such as over an API key that is billed per use – otherwise that work waits"
    >
      <Switch
        label={settingLabel('routing.allowPaidFallback')}
        checked={on}
        disabled={!canCall('settings.update')}
        onChange={allow}
      />
    </SettingsRow>
  );
}

function UseRow({ entry, facts }: { entry: ModelUseEntry; facts: UseFacts }) {
  const [typingFor, setTypingFor] = useState<Account>();
  const { use, kind, stored } = entry;
  const { label } = modelUseTexts[use];
  const provider = typingFor?.id ?? providerOfEntry(entry);
  const models = modelOptions(entry, provider, facts);
  const download = downloadOf(use, facts);
  const locked = !canCall('settings.update');
  const choice = useSoughtRow(use);

  function store(value: string): void {
    const { download: toFetch, ...patch } = routingForUse(use, value, facts.speechModels);
    void runOrNotify(async () => {
      if (use === 'work') await askWhoseModel(value);
      await updateSettings(patch);
      if (toFetch) void pullLocalModel(toFetch);
    }, 'Could not save');
  }

  function chooseProvider(chosen: string): void {
    chooseModel(chosen, chosen === 'this-pc' ? thisPcValue(use, facts) : modelOptions(entry, chosen, facts)[0]?.value);
  }

  function chooseModel(from: string, value: string | undefined): void {
    const typed = value === undefined || value === otherModel;
    setTypingFor(typed ? findAccount(from) : undefined);
    if (!typed && value) store(from === 'off' ? from : storedValue(use, from, value, facts));
  }

  function endTyping(name: string): void {
    if (name && typingFor) store(`${routingKeyOf(typingFor, facts)}:${name}`);
    setTypingFor(undefined);
  }

  const menu = (): MenuSection[] => [
    { items: [{ label: `Copy key routing.${use}`, onSelect: () => runOrNotify(() => copyKey(use)) }] },
  ];
  return (
    <SettingsRow
      stack
      label={
        <>
          <UseStateDot state={entry.state} />
          {label}
        </>
      }
      hint={download?.hint ?? hintOf(entry)}
      menu={menu}
    >
      <div ref={choice} class="use-choice">
        <Select
          label={`${label}: provider`}
          value={provider}
          options={providerOptions(entry, facts)}
          disabled={locked}
          onChange={chooseProvider}
        />
        {typingFor ? (
          <ModelNameInput label={`${label}: model name`} onEnd={endTyping} />
        ) : (
          <Select
            label={`${label}: model`}
            value={(models.find(({ value }) => value === entry.modelId) ?? models[0])?.value}
            options={models}
            disabled={locked || kind === 'none' || kind === 'off'}
            onChange={(chosen) => chooseModel(provider, chosen)}
          />
        )}
        {stored !== 'auto' && stored !== 'off' && (
          <Button large disabled={locked} onClick={() => store('auto')}>
            Choose automatically
          </Button>
        )}
        <DownloadButton action={entry.action} percent={download?.percent} facts={facts} />
        {(kind === 'none' || entry.action?.kind === 'ai' || entry.gone) && (
          <Button
            large
            onClick={() =>
              runOrNotify(() => askManager(`Set up ${label}: connect a provider or choose a model for it.`))
            }
          >
            Set up with AI
          </Button>
        )}
      </div>
    </SettingsRow>
  );
}

/** Ends with the trimmed name, or empty after Escape. */
function ModelNameInput({ label, onEnd }: { label: string; onEnd(name: string): void }) {
  const box = useRef<HTMLDivElement>(null);
  const [name, setName] = useState('');
  const cancelled = useRef(false);
  useLayoutEffect(() => box.current?.querySelector('input')?.focus(), []);

  function onKeyDown(event: KeyboardEvent & { currentTarget: HTMLElement }): void {
    cancelled.current = event.key === 'Escape';
    if (cancelled.current) event.currentTarget.blur();
    else leaveOnEnter(event);
  }

  return (
    <div ref={box}>
      <TextInput
        aria-label={label}
        placeholder="Model name"
        value={name}
        onChange={setName}
        onKeyDown={onKeyDown}
        onBlur={() => onEnd(cancelled.current ? '' : name.trim())}
      />
    </div>
  );
}

function hintOf({ use, kind, stored, gone, note }: ModelUseEntry): string {
  if (gone) return `${gone} is not available now`;
  if (note) return pcText(note);
  return use === 'work' && kind === 'model' && stored !== 'auto'
    ? 'The start model of agents without their own: they start their turns on it and switch when the work needs another'
    : pcText(modelUseTexts[use].description);
}

async function copyKey(use: ModelUse): Promise<void> {
  await writeClipboard(`routing.${use}`);
  showToast({ title: `routing.${use} copied` });
}

interface DownloadButtonProps {
  action?: SetupAction;
  /** Of the download that runs. */
  percent?: number;
  facts: UseFacts;
}

function DownloadButton({ action, percent, facts }: DownloadButtonProps) {
  const target = action?.kind === 'download-model' ? action.target : undefined;
  if (!target && percent === undefined) return null;
  const installed = facts.speechModels.find((model) => model.id === target && model.installed);
  return (
    <Button
      large
      disabled={percent !== undefined || !canCall('voice.pullLocal')}
      onClick={() => (installed ? chooseLocalModel(installed) : target && pullLocalModel(target))}
    >
      {percent === undefined ? action?.label || 'Download' : `${percent} %`}
    </Button>
  );
}

/** Without a state the answer is still on its way. */
function UseStateDot({ state }: { state?: ModelUseEntry['state'] }) {
  if (!state) return <span class="state-dot" />;
  const { title, tone } = dotLooks[state];
  return <span class={`state-dot tone-${tone}`} role="img" aria-label={title} title={title} />;
}

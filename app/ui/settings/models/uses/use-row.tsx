import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { type ModelUse, modelUseTexts } from '../../../../../common/models/model-uses.ts';
import { routingForUse } from '../../../../../common/models/routing-for-use.ts';
import type { Account } from '../../../../../common/records/account.ts';
import type { ModelUseEntry, SetupAction } from '../../../../../common/records/model-use-entry.ts';
import { Button } from '../../../controls/button.tsx';
import { writeClipboard } from '../../../controls/clipboard.ts';
import { leaveOnEnter } from '../../../controls/fields/settings-input.tsx';
import { TextInput } from '../../../controls/fields/text-field.tsx';
import { SettingsRow } from '../../../controls/layout/settings-row.tsx';
import type { MenuSection } from '../../../controls/menus/menu-sections.ts';
import { runOrNotify, showToast } from '../../../controls/notices/toasts.ts';
import { Select } from '../../../controls/select/select.tsx';
import { updateSettings } from '../../../data/settings.ts';
import { chooseLocalModel, pullLocalModel } from '../../../data/speech-models.ts';
import { canCall } from '../../../foundation/link/session.ts';
import { pcText } from '../../../foundation/pc-text.ts';
import { askManager } from '../../../tasks/ask-manager.ts';
import { findAccount } from '../accounts/account-actions.ts';
import { askWhoseModel } from '../accounts/own-server.ts';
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
import { UseStateDot } from './use-state-dot.tsx';

export function UseRow({ entry, facts }: { entry: ModelUseEntry; facts: UseFacts }) {
  const [typingFor, setTypingFor] = useState<Account>();
  const { use, kind, stored } = entry;
  const { label } = modelUseTexts[use];
  const provider = typingFor?.id ?? providerOfEntry(entry);
  const models = modelOptions(entry, provider, facts);
  const download = downloadOf(use, facts);
  const locked = !canCall('settings.update');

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
      <div class="use-choice">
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

interface Props {
  action?: SetupAction;
  /** Of the download that runs. */
  percent?: number;
  facts: UseFacts;
}

function DownloadButton({ action, percent, facts }: Props) {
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

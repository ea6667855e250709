import './add-connection-form.css';
import { useEffect, useRef, useState } from 'preact/hooks';
import { errorText } from '../../../../../common/errors.ts';
import type { Sent } from '../../../../../common/methods/methods.ts';
import { hasAnswered } from '../../../../../common/models/accounts/blocked.ts';
import { hostedProviders, localServers } from '../../../../../common/models/known-providers.ts';
import { providerEntry } from '../../../../../common/models/provider-catalog.ts';
import type { Account } from '../../../../../common/records/account.ts';
import { Button } from '../../../controls/button.tsx';
import { Field } from '../../../controls/fields/field.tsx';
import { TextField } from '../../../controls/fields/text-field.tsx';
import { useLatest } from '../../../controls/hooks/use-latest.ts';
import { DialogActions } from '../../../controls/layers/dialog-actions.tsx';
import { showToast } from '../../../controls/notices/toasts.ts';
import { Select } from '../../../controls/select/select.tsx';
import type { Tone } from '../../../controls/tone.ts';
import { rpc } from '../../../foundation/link/rpc.ts';
import { pcText } from '../../../foundation/pc-text.ts';
import { openOutside } from '../../../foundation/platform.ts';
import { replaceAccount } from '../accounts/account-actions.ts';
import { askWhoseServer } from '../accounts/own-server.ts';
import { watchAccount } from '../accounts/watch-account.ts';
import { apiProtocolOptions, type ConnectionDraft, checkDraft, modelsText, withService } from './connection-draft.ts';

export interface OpenForm {
  kind: 'api' | 'local';
  draft: ConnectionDraft;
  /** The account that is entered again. */
  replaces?: Account;
}

const ownApi = { value: 'own', label: 'Its own API' };

export function AddConnectionForm({ kind, draft: first, replaces, onClose }: OpenForm & { onClose(): void }) {
  const form = useRef<HTMLFormElement>(null);
  const [draft, setDraft] = useState(first);
  const [message, setMessage] = useState<FormMessage>();
  const [doing, setDoing] = useState<'test' | 'add'>();
  const shownDraft = useLatest(draft);
  const { service } = draft;
  const services = kind === 'api' ? hostedProviders : localServers;
  const { open, urlEditable, protocol, keyNeeded, toAdd, toTest } = checkDraft(draft);
  const shownProtocol = service.kind === 'media' ? ownApi : protocol;
  const usualText =
    kind === 'api'
      ? pcText('The key is stored encrypted on this PC')
      : pcText('A model server on this PC or in your network');

  useEffect(() => {
    form.current?.querySelector<HTMLElement>(replaces ? '[type="password"]' : '[role="combobox"]')?.focus();
    form.current?.scrollIntoView({ block: 'nearest' });
  }, []);

  function edit(change: Partial<ConnectionDraft>): void {
    setDraft({ ...draft, ...change });
    setMessage(undefined);
  }

  async function test(): Promise<void> {
    if (!toTest) return;
    setDoing('test');
    const result = await testEndpoint(toTest);
    setMessage(shownDraft.current === draft ? result : undefined);
    setDoing(undefined);
  }

  async function add(event: Event): Promise<void> {
    event.preventDefault();
    if (!toAdd || doing) return;
    setDoing('add');
    try {
      await addConnection(toAdd, replaces);
      onClose();
    } catch (error) {
      setMessage({ text: errorText(error), tone: 'error' });
      setDoing(undefined);
    }
  }

  return (
    <form
      ref={form}
      class="add-connection"
      aria-label={kind === 'api' ? 'Add an API key' : 'Add a local server'}
      noValidate
      onSubmit={add}
    >
      <Field label="Provider">
        {({ id }) => (
          <Select
            id={id}
            label="Provider"
            value={service.id}
            options={services.map(({ id: value, name, note }) => ({ value, label: name, hint: note }))}
            onChange={(chosen) => edit(withService(draft, providerEntry(chosen) ?? service))}
          />
        )}
      </Field>
      <Field label="Protocol">
        {({ id }) => (
          <Select<string>
            id={id}
            label="Protocol"
            value={shownProtocol.value}
            options={open ? apiProtocolOptions : [shownProtocol]}
            disabled={!open}
            onChange={(chosen) => edit({ protocol: apiProtocolOptions.find(({ value }) => value === chosen) })}
          />
        )}
      </Field>
      <div class="key">
        <TextField
          label="API key"
          type="password"
          placeholder={keyNeeded ? undefined : 'Optional'}
          value={draft.key}
          onChange={(key) => edit({ key })}
        />
        {service.keyPage && <GetKeyLink page={service.keyPage} />}
      </div>
      <div class="url">
        <TextField
          label="URL"
          type="url"
          placeholder="https://api.example.com/v1"
          readOnly={!urlEditable}
          value={urlEditable ? draft.url : service.base}
          onChange={(url) => edit({ url })}
        />
      </div>
      <DialogActions
        message={doing === 'test' ? 'Testing…' : (message?.text ?? usualText)}
        tone={(doing !== 'test' && message?.tone) || 'default'}
      >
        <Button large onClick={onClose}>
          Cancel
        </Button>
        <Button
          large
          variant={message?.failedTest ? 'primary' : 'secondary'}
          disabled={!toTest || doing === 'add'}
          onClick={() => doing || test()}
        >
          Test
        </Button>
        <Button
          large
          type="submit"
          variant={message?.failedTest ? 'secondary' : 'primary'}
          busy={doing === 'add'}
          disabled={!toAdd || doing === 'test'}
        >
          Add
        </Button>
      </DialogActions>
    </form>
  );
}

function GetKeyLink({ page }: { page: string }) {
  return (
    <button type="button" class="link touch-target" title={page} onClick={() => openOutside(page)}>
      Get a key
    </button>
  );
}

interface FormMessage {
  text: string;
  tone: Tone;
  failedTest?: boolean;
}

async function testEndpoint(endpoint: Sent<'accounts.test'>): Promise<FormMessage> {
  try {
    const { models } = await rpc.call('accounts.test', endpoint);
    const failedTest = models.length === 0;
    return { text: modelsText(models), tone: failedTest ? 'error' : 'ok', failedTest };
  } catch (error) {
    return { text: errorText(error), tone: 'error', failedTest: true };
  }
}

async function addConnection(connection: Sent<'accounts.add'>, replaces?: Account): Promise<void> {
  const added = await (replaces ? replaceAccount(replaces, connection) : rpc.call('accounts.add', connection));
  void askWhoseServer(added);
  void announceWhenChecked(added.id);
}

async function announceWhenChecked(id: string): Promise<void> {
  const checked = await watchAccount(id, (account) => (account?.state === 'unknown' ? undefined : account));
  if (checked && hasAnswered(checked)) showToast({ title: `${checked.label} added` });
}

import { signal } from '@preact/signals';
import { useState } from 'preact/hooks';
import { paidUseBlocked } from '../../../common/models/accounts/team-readiness.ts';
import { modeCards, modeChoicePatch } from '../../../common/security/security-modes.ts';
import { type SecurityMode, securityModes } from '../../../common/security/security-settings.ts';
import { securitySettings } from '../../../common/settings/section-readers.ts';
import type { Settings, SettingsPatch } from '../../../common/settings/settings.ts';
import { maxCompanyName, maxOwnName } from '../../../common/written-limits.ts';
import { Button } from '../controls/button.tsx';
import { Checkbox, RadioRow } from '../controls/choices/checkbox.tsx';
import { Field } from '../controls/fields/field.tsx';
import { TextField } from '../controls/fields/text-field.tsx';
import { useBusyAction } from '../controls/hooks/use-busy-action.ts';
import { useLoad } from '../controls/hooks/use-load.ts';
import { DialogActions } from '../controls/layers/dialog-actions.tsx';
import { Select } from '../controls/select/select.tsx';
import { chatList, getChat } from '../data/chats/chat-store.ts';
import { systemInfo } from '../data/load/store-state.ts';
import { accountList, modelList } from '../data/models.ts';
import { ownManager } from '../data/own-manager.ts';
import { settingsValue, takeSettings } from '../data/settings.ts';
import { feedbackAvailable } from '../feedback/feedback-receiver.ts';
import { rpc } from '../foundation/link/rpc.ts';
import { canCall } from '../foundation/link/session.ts';
import { pcText } from '../foundation/pc-text.ts';
import { goTo } from '../foundation/routes/router.ts';
import { startSpotlight } from '../tour/spotlight/start-spotlight.tsx';
import { paidUseMissing } from './ai-readiness.ts';
import { goToStep } from './go-to-step.ts';
import { SetupCard } from './setup-card.tsx';

const languageOptions = [
  { value: 'en', label: 'English' },
  { value: 'de', label: 'Deutsch' },
  { value: 'fr', label: 'Français' },
  { value: 'es', label: 'Español' },
];

/** What the person has entered; it outlives the card while they move between the steps. */
const typedEntries = signal<Partial<AboutEntries>>({});

export function AboutCard({ settings }: { settings: Settings }) {
  const [goingBack, runBack] = useBusyAction();
  const [starting, runStart] = useBusyAction();
  const [failed, setFailed] = useState(false);
  const model = useManagerModel();
  const busy = goingBack || starting;
  // The greeting that the start posts must not change the defaults under a card that is still shown.
  const [usedBefore] = useState(
    () => settings.onboarding.completed || chatList.peek().some(({ lastMessageAt }) => lastMessageAt),
  );
  const entries = { ...aboutDefaults(settings, usedBefore), ...typedEntries.value };
  const hasCompany = entries.company.trim() !== '';
  const edit = (change: Partial<AboutEntries>) => (typedEntries.value = { ...typedEntries.value, ...change });

  async function start(): Promise<void> {
    setFailed(!(await runStart(() => startCompany(startPatch(settings, entries)), 'Could not start')));
  }

  const answersWith = model ? `Your Manager answers with ${model}.` : '';
  const ready = hasCompany ? answersWith : 'Start needs a company name.';
  const status = paidUseBlocked(accountList.value, settings.routing) ? paidUseMissing : ready;
  return (
    <SetupCard id="first-run-about" title="About you" step={2} busy={busy}>
      <ModeChoice chosen={entries.mode} onChange={(mode) => edit({ mode })} />
      {systemInfo.value?.library && (
        <Checkbox
          label={<b>Public library</b>}
          hint="Let agents share skills and notes anyone can reuse. Tamsel checks for private details first."
          checked={entries.share}
          onChange={(share) => edit({ share })}
        />
      )}
      <AboutFields entries={entries} onChange={edit} />
      {feedbackAvailable() && (
        <small>
          {pcText(
            'Tamsel adds 1 to an anonymous hourly counter when this PC is used – platform and hour and, once a day, on how many of the last 7 days it was used (a number 1–7); no ID, no version, no content, and we store no IP address.',
          )}
        </small>
      )}
      <DialogActions message={failed ? 'Could not start – try again.' : status} tone={failed ? 'error' : 'default'}>
        <Button
          large
          busy={goingBack}
          disabled={busy}
          onClick={() => runBack(() => goToStep('ai', profilePatch(settings, entries)), 'Could not go back')}
        >
          Back
        </Button>
        <Button large variant="primary" busy={starting} disabled={busy || !hasCompany} onClick={start}>
          Start
        </Button>
      </DialogActions>
    </SetupCard>
  );
}

function ModeChoice({ chosen, onChange }: { chosen: SecurityMode; onChange(mode: SecurityMode): void }) {
  return (
    <div class="stack modes" role="radiogroup" aria-label="How far may your team go?">
      <div>
        <b>How far may your team go?</b>
        <small>You can change this later in Settings › Security.</small>
      </div>
      {securityModes.map((mode) => (
        <RadioRow
          key={mode}
          name="mode"
          label={modeCards[mode].title}
          hint={modeCards[mode].summary}
          checked={mode === chosen}
          onChange={() => onChange(mode)}
        />
      ))}
    </div>
  );
}

/** Saves what the person said, and ends the first run in the Manager's chat. */
async function startCompany(patch: SettingsPatch): Promise<true> {
  if (Object.keys(patch).length > 0) takeSettings(await rpc.call('settings.update', patch));
  const { conversationId } = await rpc.call('onboarding.start', {});
  await getChat(conversationId).catch(() => {});
  goTo.chat(conversationId);
  typedEntries.value = {};
  void startSpotlight();
  return true;
}

/** The name of the model that the Manager would answer with now. */
function useManagerModel(): string | undefined {
  const agentId = ownManager.value?.id;
  const models = modelList.value;
  const { data } = useLoad(
    async () => (agentId && canCall('routing.preview') ? rpc.call('routing.preview', { agentId }) : undefined),
    [agentId, models, settingsValue.value?.routing.allowPaidFallback],
  );
  return data && (models.find(({ id }) => id === data.modelId)?.name ?? data.modelId);
}

function AboutFields({ entries, onChange }: { entries: AboutEntries; onChange(change: Partial<AboutEntries>): void }) {
  return (
    <div class="pair">
      <TextField
        label="Your name"
        autocomplete="name"
        maxChars={maxOwnName}
        value={entries.name}
        onChange={(name) => onChange({ name })}
      />
      <TextField
        label="Company"
        required
        placeholder="e.g. Studio North"
        maxChars={maxCompanyName}
        hint="Your agents use this name to know who they work for."
        value={entries.company}
        onChange={(company) => onChange({ company })}
      />
      <Field
        label="Language"
        hint={entries.language === 'en' ? undefined : 'Your agents write in it. The app itself is in English.'}
      >
        {({ id }) => (
          <Select
            id={id}
            label="Language"
            value={entries.language}
            options={languageOptions}
            onChange={(language) => onChange({ language })}
          />
        )}
      </Field>
    </div>
  );
}

interface AboutEntries {
  name: string;
  company: string;
  language: string;
  mode: SecurityMode;
  share: boolean;
}

/** A company that was used before keeps what it has; a new one starts careful. */
function aboutDefaults(settings: Settings, usedBefore: boolean): AboutEntries {
  const { name, company, language } = settings.profile;
  return {
    name,
    company,
    language: offeredLanguage(language),
    mode: usedBefore ? securitySettings(settings).mode : 'secure',
    share: usedBefore && sharesWithLibrary(settings),
  };
}

/** Only what differs from the stored profile. */
function profilePatch({ profile }: Settings, entries: AboutEntries): SettingsPatch {
  const name = entries.name.trim();
  const company = entries.company.trim();
  const changed = {
    ...(name !== profile.name && { name }),
    ...(company !== profile.company && { company }),
    ...(entries.language !== offeredLanguage(profile.language) && { language: entries.language }),
  };
  return Object.keys(changed).length > 0 ? { profile: changed } : {};
}

function startPatch(settings: Settings, entries: AboutEntries): SettingsPatch {
  const security = modeChoicePatch(settings.security, entries.mode);
  return {
    ...profilePatch(settings, entries),
    ...(entries.share !== sharesWithLibrary(settings) && { library: { publish: entries.share } }),
    ...(security && { security }),
  };
}

function sharesWithLibrary({ library }: Settings): boolean {
  return library?.publish !== false;
}

function offeredLanguage(tag: string): string {
  const language = tag.split(/[-_]/)[0]?.toLowerCase();
  return languageOptions.find(({ value }) => value === language)?.value ?? 'en';
}

import { staysNearby } from '../../../../../../common/models/providers.ts';
import '../../../../controls/fields/input.css';
import '../../../../controls/select/select.css';
import { useState } from 'preact/hooks';
import { textOrUndefined } from '../../../../../../common/columns.ts';
import type { Agent } from '../../../../../../common/records/agent.ts';
import { accountServes, type CatalogModel, contextTokensOf } from '../../../../../../common/records/catalog-model.ts';
import { presentTexts } from '../../../../../../common/text/present-texts.ts';
import { Chip } from '../../../../controls/chip.tsx';
import { Icon } from '../../../../controls/icon.tsx';
import { confirmDialog } from '../../../../controls/layers/ask.ts';
import { usePopover } from '../../../../controls/layers/use-popover.ts';
import { Menu } from '../../../../controls/menus/menu.tsx';
import type { MenuItem } from '../../../../controls/menus/menu-sections.ts';
import { runOrNotify } from '../../../../controls/notices/toasts.ts';
import { modelNames } from '../../../../data/model-names.ts';
import { accountList, modelList, modelOf } from '../../../../data/models.ts';
import { useNewestModels } from '../../../../data/newest-models.ts';
import { rpc } from '../../../../foundation/link/rpc.ts';
import { goTo } from '../../../../foundation/routes/router.ts';
import { isChatModel } from '../../composer/model/model-choice.ts';

interface AgentModelPickerProps {
  agent: Agent;
  label: string;
  title?: string;
  /** Offers only models with at least so many tokens of context, and applies the choice at once. */
  required?: number;
  /** The model that was too small. */
  rejected?: string;
}

export function AgentModelPicker({ agent, label, title, required, rejected }: AgentModelPickerProps) {
  const { button, popover } = usePopover();
  useNewestModels(popover.open);
  const [chosen, setChosen] = useState<{ model: CatalogModel; anchor: HTMLElement | null }>();
  const pin = textOrUndefined(agent.modelPolicy?.pin);
  const models = modelCandidates(modelList.value, { pin, required, rejected });

  const names = modelNames(models);
  const nameOf = ({ id, name }: CatalogModel) => names.get(id) ?? name;

  const modelItems = models.map(
    (model): MenuItem => ({
      label: model.available ? nameOf(model) : `${nameOf(model)} (unavailable)`,
      description: model.newer && 'Older version',
      checked: model.id === pin,
      onSelect: () => (required ? pinModel(agent, model, true) : setChosen({ model, anchor: popover.anchor })),
    }),
  );
  const auto = {
    label: 'Auto – chosen per task',
    description: isHomeModel(modelOf(pin)) ? goesAlong : undefined,
    checked: !pin,
    onSelect: () => pinModel(agent),
  };
  const none = {
    title: 'No connected model is big enough',
    items: [{ label: 'Add a model', onSelect: () => goTo.settings('models') }],
  };
  const offer = !required ? { items: [auto, ...modelItems] } : models.length > 0 ? { items: modelItems } : none;
  const when = chosen && {
    title: nameOf(chosen.model),
    items: [
      {
        label: 'From next context',
        description: 'It starts its next context on this model',
        onSelect: () => pinModel(agent, chosen.model),
      },
      {
        label: 'Now',
        description: 'It reads the whole conversation again on this model',
        onSelect: () => pinModel(agent, chosen.model, true),
      },
      { label: 'Back', onSelect: () => chosen.anchor?.click() },
    ],
  };
  const note = chosen && whereWordsGo(agent, chosen.model);
  return (
    <>
      {required ? (
        <Chip caret title={title} {...button}>
          {label}
        </Chip>
      ) : (
        <button type="button" class="input select wide" aria-label={`Model: ${label}`} title={title} {...button}>
          <span class="ellipsis">{label}</span>
          <Icon name="caret-down" size={12} />
        </button>
      )}
      <Menu label="Model" width={300} sections={[offer]} {...popover} />
      {when && (
        <Menu
          open
          label="Model"
          width={300}
          anchor={chosen.anchor}
          sections={[when]}
          footer={note && <p class="small muted">{note}</p>}
          onClose={() => setChosen(undefined)}
        />
      )}
    </>
  );
}

const goesAlong = 'Its chats and tasks go along';

/** What becomes of its words when the agent moves to this model. */
function whereWordsGo({ modelPolicy }: Agent, model: CatalogModel | undefined): string {
  if (isHomeModel(model)) return 'What it is told stays at home. Files that it writes stay open to other agents.';
  return isHomeModel(modelOf(textOrUndefined(modelPolicy?.pin)))
    ? `${goesAlong} and leave your network. Notes that it made at home stay there.`
    : '';
}

function modelCandidates(
  models: readonly CatalogModel[],
  { pin, required, rejected }: { pin?: string; required?: number; rejected?: string },
): CatalogModel[] {
  const chats = (model: CatalogModel) => model.available && isChatModel(model);
  if (!required) return models.filter((model) => model.id === pin || chats(model));
  return models
    .filter((model) => chats(model) && model.id !== rejected && (contextTokensOf(model) ?? required) >= required)
    .sort((a, b) => Number(!contextTokensOf(a)) - Number(!contextTokensOf(b)));
}

async function pinModel(agent: Agent, model?: CatalogModel, now?: true): Promise<void> {
  const { id } = agent;
  const question = {
    title: 'Switch model now?',
    body: presentTexts([
      'The agent reads the whole conversation again with the new model. That costs more.',
      whereWordsGo(agent, model),
    ]).join(' '),
    confirmLabel: 'Switch now',
  };
  if (now && !(await confirmDialog(question))) return;
  if (model) await (await import('../../../../settings/models/accounts/own-server.ts')).askWhoseModel(model.id);
  const change = { agentId: id, policy: { pin: model?.id ?? 'auto' }, keep: true, now };
  await runOrNotify(() => rpc.call('models.setPolicy', change), 'Could not save the model');
}

/** What it is told stays on the person's PCs, in their network or on their own servers. */
function isHomeModel(model: CatalogModel | undefined): boolean {
  if (!model || model.caps.passedOn) return false;
  return accountList.value.some((account) => accountServes(account, model) && staysNearby(account));
}

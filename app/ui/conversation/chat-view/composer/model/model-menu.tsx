import { Fragment } from 'preact';
import { useEffect, useState } from 'preact/hooks';
import type { CatalogModel } from '../../../../../../common/records/catalog-model.ts';
import type { ChatSettings } from '../../../../../../common/records/conversation.ts';
import { Button } from '../../../../controls/button.tsx';
import { Chip } from '../../../../controls/chip.tsx';
import { classes } from '../../../../controls/classes.ts';
import { EmptyState } from '../../../../controls/empty-state.tsx';
import { SearchField } from '../../../../controls/fields/search-field.tsx';
import { useLoad } from '../../../../controls/hooks/use-load.ts';
import { Icon } from '../../../../controls/icon.tsx';
import { Popover, type PopoverProps, returnFocus } from '../../../../controls/layers/popover.tsx';
import { ListHeading } from '../../../../controls/layout/list-row.tsx';
import { closestTo } from '../../../../controls/listen.ts';
import { moveMenuFocus } from '../../../../controls/menus/menu.tsx';
import { effortLabel } from '../../../../controls/value-texts.ts';
import type { Chat } from '../../../../data/chats/chat-store.ts';
import { linesOf } from '../../../../data/lines/lines-store.ts';
import { modelList, modelName } from '../../../../data/models.ts';
import { useNewestModels } from '../../../../data/newest-models.ts';
import { coarsePointer } from '../../../../foundation/layout.ts';
import { rpc } from '../../../../foundation/link/rpc.ts';
import { canCall } from '../../../../foundation/link/session.ts';
import { askWhoseModel } from '../../../../settings/models/accounts/own-server.ts';
import { updateChat } from '../../../chat-menu/change-chat.ts';
import { chatModelOf } from './chat-model.ts';
import { chosenModel, listedModels, modelDetail, offeredEfforts } from './model-choice.ts';
import './model-menu.css';

const temperatureMeaning =
  'Thinking comes first, so a temperature goes only where it costs none: to the API and local models that take one. Claude and Codex keep their own setting – older Claude models take one only without thinking, the newer ones none, Codex not at all; there the agent varies its drafts.';

interface ModelMenuProps extends Pick<PopoverProps, 'open' | 'anchor' | 'onClose' | 'returnFocusTo'> {
  chat: Chat;
  agentId: string;
}

export function ModelMenu({ chat, agentId, ...popover }: ModelMenuProps) {
  const [search, setSearch] = useState('');
  useNewestModels(popover.open);
  const query = search.trim();
  const { efforts, temperatures } = chat.settings;
  const chosen = chatModelOf(chat.settings, agentId);
  const effort = efforts?.[agentId];
  const models = listedModels(modelList.value, chosen, query);
  const autoHint = useAutoHint(chat.id, agentId, !chosen);
  const save = (settings: ChatSettings, failure = 'Model could not be changed') =>
    updateChat(chat, { settings, ofAgent: agentId }, failure);

  async function pick(modelId?: string): Promise<void> {
    popover.onClose();
    returnFocus(popover);
    await askWhoseModel(modelId);
    void save(chosenModel(agentId, modelId));
  }

  function onSearchKey(event: KeyboardEvent): void {
    if (event.key !== 'Enter' || !query || !models[0]) return;
    event.preventDefault();
    pick(models[0].id);
  }

  return (
    <Popover
      {...popover}
      class="model-menu"
      label="Model"
      placement="top-end"
      width={300}
      onKeyDown={(event) => closestTo(event, '.temperature-row') || moveMenuFocus(event)}
    >
      <SearchField
        label="Search models"
        placeholder="Search models"
        takesFocus={!coarsePointer.value}
        query={search}
        onQuery={setSearch}
        onKeyDown={onSearchKey}
      />
      <div role="radiogroup" aria-label="Models">
        {!query && <ModelOption name="Auto" detail={autoHint} selected={!chosen} onPick={() => pick()} />}
        {models.map((model, index) => (
          <Fragment key={model.id}>
            {model.newer && !models[index - 1]?.newer && <ListHeading>Older versions</ListHeading>}
            <ModelOption
              name={model.name}
              detail={modelDetail(model)}
              model={model}
              selected={model.id === chosen}
              onPick={() => pick(model.id)}
            />
          </Fragment>
        ))}
        {query && models.length === 0 && <EmptyState>No models</EmptyState>}
      </div>
      <TemperatureRow
        key={agentId}
        value={temperatures?.[agentId]}
        onSave={(value) =>
          save({ temperatures: value === undefined ? {} : { [agentId]: value } }, 'Temperature could not be changed')
        }
      />
      <fieldset aria-label="Effort">
        <small>Effort</small>
        {offeredEfforts(
          modelList.value.find(({ id }) => id === chosen),
          effort,
        ).map((level) => (
          <Chip
            key={level}
            aria-pressed={level === effort}
            onClick={() => save({ efforts: level === effort ? {} : { [agentId]: level } })}
          >
            {effortLabel(level)}
          </Chip>
        ))}
      </fieldset>
      <small>Your choice stays for this chat until you change it.</small>
    </Popover>
  );
}

interface ModelOptionProps {
  name: string;
  detail?: string;
  model?: CatalogModel;
  selected: boolean;
  onPick(): void;
}

function ModelOption({ name, detail, model, selected, onPick }: ModelOptionProps) {
  return (
    <div>
      {/* biome-ignore lint/a11y/useSemanticElements: an arrow key would choose a radio input, and so close the menu. */}
      <button
        type="button"
        role="radio"
        class={classes('menu-item', model?.available === false && 'muted')}
        aria-checked={selected}
        title={model?.id}
        onClick={onPick}
      >
        <span class="grow">
          {name}
          <small class="ellipsis">{detail || '\u00a0'}</small>
        </span>
        {selected && <Icon name="check" size={16} />}
      </button>
    </div>
  );
}

/** The model that the router would take. */
function useAutoHint(conversationId: string, agentId: string, inForce: boolean): string | undefined {
  const last = linesOf(conversationId).findLast(({ authorId, meta }) => authorId === agentId && meta.model)?.meta.model;
  const { data } = useLoad(
    async () =>
      canCall('routing.preview')
        ? rpc.call('routing.preview', { agentId, conversationId, ignorePin: true })
        : undefined,
    [agentId, conversationId, last, modelList.value],
  );
  const modelId = data?.modelId ?? (inForce ? last : undefined);
  return modelId && `${modelName(modelId)}${inForce ? ' now' : ''}`;
}

interface TemperatureRowProps {
  value: number | undefined;
  /** False when it could not be saved. */
  onSave(value: number | undefined): Promise<boolean>;
}

function TemperatureRow({ value, onSave }: TemperatureRowProps) {
  const [shown, setShown] = useState(value);
  useEffect(() => setShown(value), [value]);

  async function save(next: number | undefined): Promise<void> {
    setShown(next);
    if (!(await onSave(next))) setShown(value);
  }

  return (
    <div class="temperature-row line" title={temperatureMeaning}>
      <small>Temperature</small>
      <input
        type="range"
        class="grow"
        aria-label="Temperature"
        aria-valuetext={shown === undefined ? 'Auto' : undefined}
        min={0}
        max={1}
        step={0.1}
        value={shown ?? 0.5}
        onInput={(event) => setShown(event.currentTarget.valueAsNumber)}
        onChange={(event) => save(event.currentTarget.valueAsNumber)}
        // A press on the resting thumb changes nothing, and still means that value.
        onClick={(event) => shown === undefined && save(event.currentTarget.valueAsNumber)}
      />
      <output>{shown?.toFixed(1) ?? 'Auto'}</output>
      <Button variant="ghost" disabled={shown === undefined} onClick={() => save(undefined)}>
        Auto
      </Button>
    </div>
  );
}

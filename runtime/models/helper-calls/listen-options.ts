import { isPaidAccount } from '../../../common/models/accounts/billing-class.ts';
import { paidFallbackAllowed, paidUseCause } from '../../../common/models/accounts/paid-use.ts';
import type { Account } from '../../../common/records/account.ts';
import type { CatalogModel } from '../../../common/records/catalog-model.ts';
import { accountServes } from '../../../common/records/catalog-model.ts';
import type { Services } from '../../services.ts';

const audioModel =
  /(?:^|[/:])(?:gpt-4o-audio|gpt-4o-mini-audio|gpt-audio|gemini-(?![\w.-]*(?:embed|tts|image|live|omni|nano-banana))|voxtral|qwen[\w.-]*omni|phi-4-multimodal)/i;

interface ListenOptions {
  models: CatalogModel[];
  /** The accounts whose use would cost money. */
  paid: Account[];
  /** Some account may listen without cost. */
  free: boolean;
  mayPay: boolean;
  /** The ids of accounts whose entry in the settings keeps them from these models. */
  scoped?: string[];
}

export function hearsAudio({ functions, engine, caps, model }: CatalogModel): boolean {
  if (functions?.length) return false;
  if (engine === 'codex' || engine === 'acp') return caps.audioIn === true;
  return (engine === 'compatible' || engine === 'openai') && (caps.audioIn ?? audioModel.test(model));
}

/** A connection whose models name their uses serves those uses alone. */
export function entryAllowsListening({ settings }: Services, accountId: string, { model }: CatalogModel): boolean {
  const listed = settings.get().providers?.[accountId]?.models ?? [];
  const withUses = listed.flatMap((one) => (typeof one !== 'string' && one.uses?.length ? one : []));
  return (
    withUses.length === 0 ||
    withUses.some(({ id, uses }) => id === model && uses?.some((use) => use === 'work' || use === 'decision'))
  );
}

/** Who could listen to a recording, and at what cost. */
export function listenOptions(services: Services): ListenOptions {
  const { catalog, accounts, settings, clock } = services;
  const paidAllowed = paidFallbackAllowed(settings);
  const isAllowed = (accountId: string, model: CatalogModel) => entryAllowsListening(services, accountId, model);
  const models = catalog
    .index()
    .available.filter(hearsAudio)
    .filter((model) => model.accounts.length === 0 || model.accounts.some((id) => isAllowed(id, model)));
  const pairs = models.flatMap((model) =>
    accounts
      .candidates(model.engine, model.model)
      .filter((account) => accountServes(account, model))
      .map((account) => ({
        account,
        allowed: isAllowed(account.id, model),
        costs: isPaidAccount(account) || (!paidAllowed && !!paidUseCause(account, clock.now(), model.model)),
      })),
  );
  const allowed = pairs.filter((pair) => pair.allowed);
  const paid = [...new Map(allowed.filter(({ costs }) => costs).map(({ account }) => [account.id, account])).values()];
  const allowedIds = new Set(allowed.map(({ account }) => account.id));
  const scoped = [...new Set(pairs.map(({ account }) => account.id))].filter((id) => !allowedIds.has(id));
  const free = allowed.some(({ costs }) => !costs);
  return { models, paid, free, mayPay: paid.length > 0 && paidAllowed, ...(scoped.length > 0 && { scoped }) };
}

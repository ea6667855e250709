import type { ModelUse } from './model-uses.ts';
import type { AccountProvider } from './providers.ts';

interface ProtocolFacts {
  /** Of the accounts that speak it to a server without a provider of its own. */
  provider: AccountProvider;
  label: string;
  /** What a server has to answer. */
  hint: string;
}

export const connectionProtocols = {
  'openai-chat': {
    provider: 'compatible',
    label: 'OpenAI chat',
    hint: 'POST <url>/chat/completions with messages, GET <url>/models – what most servers speak',
  },
  'openai-responses': {
    provider: 'openai',
    label: 'OpenAI responses',
    hint: "POST <url>/responses, GET <url>/models – OpenAI's own",
  },
  anthropic: {
    provider: 'anthropic',
    label: 'Anthropic messages',
    hint: 'POST <url>/messages with an x-api-key header, GET <url>/models',
  },
  decision: {
    provider: 'decision-api',
    label: 'Decision',
    hint: 'POST <url>/divaduriv: typed choice, score and yes/no answers with confidence; serves routing.decision only, list its model under models',
  },
} as const satisfies Record<string, ProtocolFacts>;

export type ConnectionProtocol = keyof typeof connectionProtocols;

export const protocolIds = Object.keys(connectionProtocols) as ConnectionProtocol[];

/** Most servers speak the first. */
export function protocolFor(provider: string | undefined): ConnectionProtocol {
  return protocolIds.find((id) => connectionProtocols[id].provider === provider) ?? 'openai-chat';
}

export const connectionIdPattern = /^[a-z][a-z0-9-]{0,39}$/;
export const connectionKeyPattern = /^secret:\/\/[A-Za-z0-9_-]+$/;

export interface ConnectionModel {
  id: string;
  name?: string;
  uses?: ModelUse[];
}

/** One entry of the settings section `providers`. */
export interface ConnectionEntry {
  name?: string;
  protocol?: ConnectionProtocol;
  url?: string;
  /** The handle of a stored secret, never the key itself. */
  key?: string;
  models?: (string | ConnectionModel)[];
}

export type ConnectionEntries = Readonly<Record<string, ConnectionEntry>>;

export function connectionEntry(providers: ConnectionEntries | undefined, id: string): ConnectionEntry | undefined {
  return providers && Object.hasOwn(providers, id) ? providers[id] : undefined;
}

function connectionModels(entry: ConnectionEntry | undefined): ConnectionModel[] {
  return (entry?.models ?? []).map((model) => (typeof model === 'string' ? { id: model } : model));
}

/** A connection that names the uses of its models serves only those. */
export function modelAllowedForUse(
  account: { id: string },
  providers: ConnectionEntries | undefined,
  use: ModelUse,
  model: string,
): boolean {
  const models = connectionModels(connectionEntry(providers, account.id));
  return !models.some(({ uses }) => uses?.length) || models.some(({ id, uses }) => id === model && uses?.includes(use));
}

/** The first part of the catalog's ids for the account's models. */
export function connectionIdOf(account: { id: string; provider: string }, providers?: ConnectionEntries): string {
  return connectionEntry(providers, account.id) ? account.id : account.provider;
}

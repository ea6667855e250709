import type { ModelUse } from './model-uses.ts';

export const connectionProtocols = ['openai-chat', 'openai-responses', 'anthropic', 'decision'] as const;

export type ConnectionProtocol = (typeof connectionProtocols)[number];

export const connectionIdPattern = /^[a-z][a-z0-9-]{0,39}$/;
export const connectionKeyPattern = /^secret:\/\/[A-Za-z0-9_-]+$/;

export const connectionProtocolTexts: Record<ConnectionProtocol, string> = {
  'openai-chat': 'POST <url>/chat/completions with messages, GET <url>/models – what most servers speak',
  'openai-responses': "POST <url>/responses, GET <url>/models – OpenAI's own",
  anthropic: 'POST <url>/messages with an x-api-key header, GET <url>/models',
  decision:
    'POST <url>/divaduriv: typed choice, score and yes/no answers with confidence; serves routing.decision only, list its model under models',
};

interface ConnectionModel {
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

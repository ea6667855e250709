import type { ModelUse } from './model-uses.ts';

export const connectionProtocols = ['openai-chat', 'openai-responses', 'anthropic', 'decision'] as const;

export type ConnectionProtocol = (typeof connectionProtocols)[number];

export const connectionIdPattern = /^[a-z][a-z0-9-]{0,39}$/;
export const connectionKeyPattern = /^secret:\/\/[A-Za-z0-9_-]+$/;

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

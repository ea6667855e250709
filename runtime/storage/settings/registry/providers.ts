import { errorText } from '../../../../common/errors.ts';
import { checkProvidersEntry } from '../../../../common/models/check-providers-entry.ts';
import {
  type ConnectionEntry,
  type ConnectionModel,
  connectionIdPattern,
  connectionKeyPattern,
  connectionProtocols,
  protocolIds,
} from '../../../../common/models/connection-entry.ts';
import { modelUses } from '../../../../common/models/model-uses.ts';
import { resolveConnection } from '../../../../common/models/resolve-connection.ts';
import { serverBaseUrl } from '../../../../common/models/server-base-url.ts';
import { rejectSetting, type SectionDefinition } from './definitions.ts';

const string = { type: 'string' };

const modelSchema = {
  type: 'object',
  properties: { id: string, name: string, uses: { type: 'array', items: { enum: modelUses } } } satisfies Record<
    keyof ConnectionModel,
    object
  >,
  required: ['id'],
  additionalProperties: false,
};

export const providers: SectionDefinition = {
  key: 'providers',
  title: 'Connections – your API keys and model servers, one entry each',
  notes: [
    'An entry you add here becomes an account, and one you delete is removed. For example:',
    '  "my-server": { "name": "My server", "url": "https://ai.example.com/v1", "key": "secret://<id>", "models": ["my-model"] }',
    'The id (my-server): lower case letters, digits and dashes. A known one such as openai, anthropic or ollama needs no url.',
    'url: https, or http on this PC. key: the handle of a secret stored in Tamsel – never write the key itself here.',
    'models: names, or { "id": "my-model", "name": "My model", "uses": ["work"] } to keep a model to some uses of routing.',
    'protocol:',
    ...protocolIds.map((protocol) => `  ${protocol} = ${connectionProtocols[protocol].hint}`),
  ],
  optional: true,
  keys: [],
  free: {
    type: 'object',
    additionalProperties: false,
    description: `An API connection; its id matches ${connectionIdPattern.source}.`,
    properties: {
      name: string,
      protocol: { type: 'string', enum: protocolIds },
      url: string,
      key: { type: 'string', pattern: connectionKeyPattern.source },
      models: { type: 'array', items: { anyOf: [string, modelSchema] } },
    } satisfies Record<keyof ConnectionEntry, object>,
  },
  expected: 'an object with one entry per connection',
  check(section) {
    for (const [id, entry] of Object.entries(section)) {
      const problem = checkProvidersEntry(id, entry);
      if (problem) rejectSetting(`providers.${id}`, problem);
      checkAddress(id, entry as ConnectionEntry);
    }
  },
};

function checkAddress(id: string, entry: ConnectionEntry): void {
  const connection = resolveConnection(id, entry);
  try {
    if ('baseUrl' in connection) serverBaseUrl(connection);
  } catch (error) {
    rejectSetting(`providers.${id}.url`, errorText(error) || 'a valid server URL');
  }
}

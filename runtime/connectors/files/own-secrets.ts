import { isAppSecretName } from '../../../common/secrets/app-secret-names.ts';
import { hideValue } from '../../security/secrets/vault/without-values.ts';
import { credentialOf, isSensitiveHeader } from '../../storage/connectors/check-new-entry.ts';
import type { Connector } from '../../storage/connectors/connector.ts';

/** The text without the keys that the person wrote into the connector's entry in the clear: the vault does not know them. */
export function hideOwnSecrets(connector: Connector, text: string): string {
  return secretsOf(connector)
    .filter((value) => value && !value.startsWith('secret://'))
    .reduce((rest, value) => hideValue(rest, value), text);
}

function secretsOf(connector: Connector): string[] {
  const members = (record: Record<string, string> = {}, isSensitive: (name: string) => boolean) =>
    Object.entries(record).flatMap(([name, value]) => (isSensitive(name) ? credentialOf(value) : []));
  switch (connector.transport) {
    case 'mail':
      return [connector.mail.password];
    case 'http':
      return members(connector.headers, isSensitiveHeader);
    case 'stdio':
      return members(connector.env, isAppSecretName);
  }
}

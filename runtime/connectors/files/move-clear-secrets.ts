import { OstrelError } from '../../../common/errors.ts';
import { asObject } from '../../../common/json.ts';
import { opensByAddress } from '../../../common/secrets/app-secret-names.ts';
import { guessSecretKind } from '../../../common/secrets/guess-secret-kind.ts';
import { secretHandle } from '../../../common/secrets/secret-handles.ts';
import { cutText } from '../../../common/text/cut-text.ts';
import type { SecretVault } from '../../security/secrets/secret-vault.ts';
import type { ConnectorFiles } from '../../storage/connectors/connector-files.ts';

/**
 * Puts handles in the place of the addresses that let anybody in, which earlier versions wrote into the file in the clear.
 * Says whether there were any.
 */
export async function moveClearSecrets(
  file: ConnectorFiles['mcp'],
  secrets: Pick<SecretVault, 'save' | 'holding' | 'find'>,
): Promise<boolean> {
  const { text, value, problem } = file.read();
  if (problem !== undefined) return false;
  const content = structuredClone(value);
  const clear = clearAddresses(asObject(content[file.section]));
  for (const { app, members, key, address } of clear) {
    const label = cutText(`${app} ${key}`, 120);
    // A move that was cut short has left it there, or another PC has, whose file may name it by now: none is ever removed.
    const left = (await secrets.holding(address)).find((id) => secrets.find(id)?.row.label === label);
    const description = `Connects the app ${app} (Settings › Apps).`;
    const save = () => secrets.save({ label, kind: guessSecretKind(key), value: address, description });
    members[key] = secretHandle(left ?? (await save()).id);
  }
  if (clear.length === 0) return false;
  file.write(content, () => {
    if (file.changedSince(text)) throw new OstrelError('conflict', `${file.name} was changed meanwhile.`);
  });
  return true;
}

function clearAddresses(entries: Record<string, unknown>) {
  return Object.entries(entries).flatMap(([app, entry]) =>
    [asObject(asObject(entry).env), asObject(asObject(entry).headers)].flatMap((members) =>
      Object.entries(members).flatMap(([key, address]) => {
        const isClear = typeof address === 'string' && address.trim() !== '' && !/secret:\/\/|\$\{/.test(address);
        return isClear && opensByAddress(key) ? [{ app, members, key, address }] : [];
      }),
    ),
  );
}

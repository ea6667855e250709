import { throwBadRequest } from '../../../common/errors.ts';
import { rejectParam } from '../../../common/fields/params.ts';
import { captureSecret } from '../../security/secrets/capture/capture-secret.ts';
import { secretsFromMessage } from '../../security/secrets/capture/secrets-from-message.ts';
import type { Handler } from '../registrar.ts';
import { secretView } from './read-secrets.ts';

export const storeSecret: Handler<'secrets.save'> = async (params, { services: { secrets } }) => {
  const request = { ...params };
  const { id, kind, value } = request;
  if (kind === 'input-sequence') {
    if (value || secrets.store.secret(id)?.kind !== kind) {
      throwBadRequest(
        'An input recording is made on the device (an agent asks you to record it); here only its name and purpose change.',
      );
    }
  } else if (value?.trim() === '') rejectParam('value', 'a non-empty string');
  return secretView(await secrets.save(request));
};

export const storeSecretGroup: Handler<'secrets.saveGroup'> = async (params, { services }) => {
  const { group, fields } = await services.secrets.saveGroup({ ...params });
  return { group: secretView(group), fields: fields.map((field) => secretView(field)) };
};

export const deleteSecret: Handler<'secrets.delete'> = ({ id }, { services }) => {
  services.secrets.remove(id);
  return { ok: true };
};

export const deleteSecretGroup: Handler<'secrets.deleteGroup'> = ({ id }, { services }) => {
  services.secrets.removeGroup(id);
  return { ok: true };
};

export const captureForChat: Handler<'secrets.capture'> = (params, { services }) =>
  captureSecret(services, { ...params });

export const captureFromMessage: Handler<'secrets.fromMessage'> = ({ messageId, value, as }, { services }) =>
  secretsFromMessage(services, messageId, value, as);

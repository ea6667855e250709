import { captureSecret } from '../../security/secrets/capture/capture-secret.ts';
import { secretsFromMessage } from '../../security/secrets/capture/secrets-from-message.ts';
import type { Handler } from '../registrar.ts';

export const captureForChat: Handler<'secrets.capture'> = (params, { services }) =>
  captureSecret(services, { ...params });

export const captureFromMessage: Handler<'secrets.fromMessage'> = async ({ messageId, value }, { services }) => ({
  ids: await secretsFromMessage(services, messageId, value),
});

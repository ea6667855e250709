import { expect, test } from 'vitest';
import type { ErrorData } from '../../common/errors.ts';
import { engineErrors } from '../engines/contract/engine-errors.ts';
import { anAccount } from '../models/accounts/account.test-support.ts';
import { localizeRunError } from '../models/accounts/marks/account-error-kind.ts';
import { runErrorKind } from './retry-note.ts';

test.each<[string, ErrorData, string]>([
  ['a model that answers too late', { code: 'timeout', message: 'The engine did not respond in time.' }, 'timeout'],
  ['a failure of the own server', { code: 'internal', message: 'The model request failed (HTTP 500).' }, 'error'],
  ['a program that ended', { code: 'unavailable', message: 'It stopped.', details: { local: true } }, 'error'],
  ['an account that can run nothing', { code: 'unavailable', message: 'The API key is missing.' }, 'error'],
  ['a turn that found no account', engineErrors.noModel('No account can run now.'), 'unavailable'],
])('what an agent reads of %s', (_, error, kind) => {
  for (const baseUrl of ['http://127.0.0.1:8080', 'https://models.example']) {
    const run = localizeRunError({ stop: 'error', error }, anAccount({ baseUrl }));
    expect(run.error && runErrorKind(run.error)).toBe(kind);
  }
});

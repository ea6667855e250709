import { secretMethods } from '../../../common/methods/secrets.ts';
import { exportsPasswords } from '../../security/agent-need.ts';
import { registrar } from '../registrar.ts';
import { getFillChoices, getFillLogin } from './fill-login.ts';
import {
  approveInput,
  exportSecretsFile,
  getInputLog,
  getSecretFolder,
  importSecretsText,
  listSecretGroups,
  listSecrets,
} from './read-secrets.ts';
import {
  captureForChat,
  captureFromMessage,
  deleteSecret,
  deleteSecretGroup,
  storeSecret,
  storeSecretGroup,
} from './store-secrets.ts';

export const registerSecretsRpc = registrar(secretMethods, {
  'secrets.capture': { agent: 'accounts', secure: true, run: captureForChat },
  'secrets.fromMessage': { agent: 'accounts', secure: true, run: captureFromMessage },
  'secrets.list': { agent: 'open', secure: true, run: listSecrets },
  'secrets.save': { agent: 'accounts', secure: true, run: storeSecret },
  'secrets.import': { agent: 'accounts', secure: true, run: importSecretsText },
  'secrets.export': {
    agent: exportsPasswords('Write stored passwords as plain text into a file'),
    secure: true,
    run: exportSecretsFile,
  },
  'secrets.folder': { agent: 'open', secure: true, run: getSecretFolder },
  'secrets.inputLog': { agent: 'open', secure: true, run: getInputLog },
  'secrets.inputApprove': { agent: 'person', secure: true, run: approveInput },
  'secrets.delete': { agent: 'accounts', secure: true, run: deleteSecret },
  'secrets.groups': { agent: 'open', secure: true, run: listSecretGroups },
  'secrets.saveGroup': { agent: 'accounts', secure: true, run: storeSecretGroup },
  'secrets.deleteGroup': { agent: 'accounts', secure: true, run: deleteSecretGroup },
  'secrets.fillChoices': { agent: 'open', secure: true, run: getFillChoices },
  'secrets.fillLogin': { agent: 'person', secure: true, run: getFillLogin },
});

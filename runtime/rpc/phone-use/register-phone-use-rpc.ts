import { phoneUseMethods } from '../../../common/methods/phone-use.ts';
import { registrar } from '../registrar.ts';
import { attachPhone } from './attach-phone.ts';

export const registerPhoneUseRpc = registrar(phoneUseMethods, {
  'phoneUse.attach': { agent: 'person', secure: true, run: attachPhone },
});

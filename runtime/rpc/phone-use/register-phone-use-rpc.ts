import { phoneMethods } from '../../../common/methods/phone.ts';
import { phoneUseMethods } from '../../../common/methods/phone-use.ts';
import { registrar } from '../registrar.ts';
import { attachPhone } from './attach-phone.ts';
import { forgetPhone, listInterfaceFiles, listPcsForPhone, logOfPhone, readInterfacePiece } from './phone-app.ts';

export const registerPhoneUseRpc = registrar(phoneUseMethods, {
  'phoneUse.attach': { agent: 'person', secure: true, run: attachPhone },
});

export const registerPhoneRpc = registrar(phoneMethods, {
  'phone.log': { agent: 'person', secure: true, run: logOfPhone },
  'phone.pcs': { agent: 'person', secure: true, run: listPcsForPhone },
  'phone.forget': { agent: 'person', secure: true, run: forgetPhone },
  'phone.ui': { agent: 'open', colleague: 'member', run: listInterfaceFiles },
  'phone.uiPiece': { agent: 'open', colleague: 'member', run: readInterfacePiece },
});

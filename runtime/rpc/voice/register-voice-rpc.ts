import { voiceMethods } from '../../../common/methods/voice.ts';
import { registrar } from '../registrar.ts';
import { retranscribe, transcribe, transcribeForColleague } from './transcribe.ts';
import { handOverPlanLogin, listLocalModels, pullLocalModel, removeLocalModel, speakLine } from './voice.ts';

export const registerVoiceRpc = registrar(voiceMethods, {
  'voice.retranscribe': { agent: 'open', run: retranscribe },
  'voice.transcribe': { agent: 'open', run: transcribe, forColleague: transcribeForColleague },
  'voice.localModels': { agent: 'open', run: listLocalModels },
  'voice.pullLocal': { agent: 'setup', secure: true, run: pullLocalModel },
  'voice.speak': { agent: 'open', run: speakLine },
  'voice.removeLocal': { agent: 'setup', run: removeLocalModel },
  'voice.planLogin': { agent: 'open', secure: true, run: handOverPlanLogin },
});

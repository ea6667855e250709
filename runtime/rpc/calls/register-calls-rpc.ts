import { callMethods } from '../../../common/methods/calls.ts';
import { callSeatOf } from '../callers/call-seat.ts';
import { registrar } from '../registrar.ts';
import {
  callState,
  declineCall,
  endCall,
  listColleagueCalls,
  listLiveCalls,
  noteReading,
  noteTurn,
  resumeCallWork,
  shareInCall,
  stopCallWork,
  takeLookFrames,
} from './control.ts';
import { listRecentCalls } from './recent-calls.ts';
import { inviteIntoCall, setCallRole, tapOnFloor } from './roles.ts';
import { startCall } from './start-call.ts';
import * as voices from './voices.ts';

/** Most of them refuse whoever has no seat in calls: agents join calls with their tools. */
export const registerCallsRpc = registrar(callMethods, {
  'calls.start': { agent: 'open', run: startCall },
  'calls.end': { agent: 'open', run: endCall },
  'calls.decline': { agent: 'open', run: declineCall },
  'calls.live': { agent: 'open', run: listLiveCalls, forColleague: listColleagueCalls },
  'calls.reading': { agent: 'open', run: noteReading },
  'calls.turn': { agent: 'open', run: noteTurn },
  'calls.realtimeOpen': { agent: 'open', run: voices.openRealtimeVoice },
  'calls.realtimeSend': { agent: 'open', run: voices.sendRealtimeSound },
  'calls.realtimePull': { agent: 'open', run: voices.pullRealtimeVoice },
  'calls.realtimeInterrupt': { agent: 'open', run: voices.interruptRealtimeVoice },
  'calls.realtimeClose': { agent: 'open', run: voices.closeRealtimeVoice },
  'calls.peers': {
    agent: 'open',
    run: ({ conversationId, callId }, context) =>
      context.services.calls.peers.of(conversationId, callId, callSeatOf(context).key),
  },
  'calls.signal': {
    agent: 'open',
    async run({ conversationId, callId, to, data }, context) {
      const { key } = callSeatOf(context);
      return { sent: await context.services.calls.peers.send(conversationId, callId, key, to, data) };
    },
  },

  'calls.state': { agent: 'open', colleague: 'member', run: callState },
  'calls.stop': { agent: 'open', colleague: 'member', run: stopCallWork },
  'calls.resume': { agent: 'open', colleague: 'member', run: resumeCallWork },
  'calls.share': { agent: 'open', run: shareInCall },
  'calls.lookFrame': { agent: 'open', run: takeLookFrames },
  'calls.role': { agent: 'open', run: setCallRole },
  'calls.floorTap': { agent: 'open', run: tapOnFloor },
  'calls.invite': { agent: 'open', run: inviteIntoCall },
  'calls.recent': { agent: 'open', run: listRecentCalls },
  'calls.engines': { agent: 'open', run: voices.listCallVoices },
  'calls.voiceOffer': { agent: 'person', lasts: false, run: voices.offerVoiceLine },
  'calls.voiceEvents': { agent: 'person', lasts: false, run: voices.relayVoiceEvents },
  'calls.voiceMiss': { agent: 'person', lasts: false, run: voices.noteMissedVoice },
  'calls.audioPort': {
    agent: 'person',
    lasts: ({ rotate, token }) => Boolean(rotate || token),
    run: voices.audioPortInfo,
  },
});

import { writeCallAudio } from '../devices/call-audio.ts';
import { changeTalkMicrophone } from './free/talk-window.ts';
import { CallMicrophone } from './live/call-microphone.ts';

/** Whoever hears this window goes on with that microphone. Without an id, the system's. */
export async function setCallInput(input = ''): Promise<void> {
  writeCallAudio({ input });
  changeTalkMicrophone();
  await CallMicrophone.changeAll();
}

// How long it takes until silence tells something. A voice falls silent at once when it is told to (`VoiceOutlet.hush`): if
// it ever took longer, as for a fade, `quietMs` would be longer by as much, and what rests on it with it.

/** A cough is over by then: whoever speaks on means to, and is not spoken over. */
export const coughMs = 350;

/** A microphone no longer hears the app's last sound: whoever begins to speak later answers it. */
export const quietMs = 200;
/** Where nobody takes the app's voice out of the sound, its echo is over by then. */
export const roomEchoMs = quietMs + 250;

/** Whether the sound over the app's voice was its echo or a cough shows so long after that has fallen silent. */
export const echoShowsMs = quietMs + 150;
/** Who still speaks then is the person. On a busy PC the microphone is late, and lets the echo last longer. */
export const surePersonMs = quietMs + coughMs;

/** A device that plays a voice of the runtime has cut it by then, and told how much was heard. */
export const deviceCutsMs = coughMs + 650;

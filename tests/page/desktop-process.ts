/** Plays the desktop process: each port that it hands over is joined to the runtime's socket. */
export function desktopProcess(token: string) {
  const connect = (done: (port: MessagePort) => void) => {
    const { port1, port2 } = new MessageChannel();
    const socket = new WebSocket(`ws://${location.host}/ws`);
    socket.onmessage = ({ data }) => port1.postMessage(JSON.parse(data));
    port1.onmessage = ({ data }) => socket.send(JSON.stringify(data));
    socket.onopen = () => {
      socket.send(JSON.stringify({ protocol: 1, token, client: 'pwa' }));
      done(port2);
    };
    // Chromium alone does not tell a port that its other end is gone.
    socket.onclose = () => port2.dispatchEvent(new Event('close'));
  };
  Object.assign(globalThis, { ostrel: { connect, claimConnector: () => connect, platform: 'linux' } });
}

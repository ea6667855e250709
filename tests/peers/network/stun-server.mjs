// Tells whoever asks from which address it heard them, and nothing else of STUN.
import { createSocket } from 'node:dgram';

const magic = Buffer.from('2112a442', 'hex');
const socket = createSocket('udp4');
socket.on('message', (request, { address, port }) => {
  const seen = [port >> 8, port & 255, ...address.split('.').map(Number)];
  const hidden = seen.map((byte, index) => byte ^ magic[index < 2 ? index : index - 2]);
  const answer = Buffer.from([1, 1, 0, 12, ...request.subarray(4, 20), 0, 0x20, 0, 8, 0, 1, ...hidden]);
  socket.send(answer, port, address);
});
socket.bind(3478, () => console.log('ready'));

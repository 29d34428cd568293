// The desktop connector as a browser starts it: one request on the standard input, one reply on the output, each after
// its length in four bytes. The desk, whose address is the first argument, gives the reply.
let received = Buffer.alloc(0);
for await (const chunk of process.stdin) {
  received = Buffer.concat([received, chunk]);
  if (received.length >= 4 && received.length >= 4 + received.readUInt32LE()) break;
}
const body = received.subarray(4).toString();
const installs = JSON.parse(body).action.endsWith('extension-update');
const path = installs ? '/releases/computer/connector' : '/relays/connector';
const reply = await fetch(process.argv[2] + path, { method: 'POST', body });
if (!reply.ok) process.exit(1);
const answer = Buffer.from(await reply.arrayBuffer());
const length = Buffer.alloc(4);
length.writeUInt32LE(answer.length);
process.stdout.write(Buffer.concat([length, answer]));

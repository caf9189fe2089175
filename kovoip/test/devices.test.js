'use strict';

const { test, before, after } = require('node:test');
const { execFileSync, spawn } = require('node:child_process');
const fs = require('node:fs');
const os = require('node:os');
const path = require('node:path');
const { runInHost } = require('./host');

// A sound server for these tests alone, without a sound card. Hosts find it through the environment.
const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'sound-server-'));
Object.assign(process.env, { XDG_RUNTIME_DIR: folder, HOME: folder });
delete process.env.PULSE_SERVER;
let server;
// Sanitizers are loaded into hosts, not into other programs.
const env = { ...process.env, LD_PRELOAD: '' };

before(async () => {
  const modules = ['module-native-protocol-unix', 'module-null-sink sink_name=room norewinds=1',
                   'module-remap-source source_name=microphone master=room.monitor'];
  server = spawn('pulseaudio', ['-n', '--daemonize=no', '--use-pid-file=no', '--exit-idle-time=-1', '--log-level=error',
                                ...modules.flatMap((module) => ['-L', module])], { env });
  for (let tries = 0; tries < 500; tries++) {
    try {
      return execFileSync('pactl', ['info'], { env, stdio: 'ignore' });
    } catch {
      await new Promise((resolve) => { setTimeout(resolve, 20); });
    }
  }
  throw new Error('the sound server does not start');
});

after(() => {
  server.kill();
  fs.rmSync(folder, { recursive: true });
});

test('devices are listed, chosen, and reported when they come and go', () => {
  runInHost(() => {
    const [MICROPHONE, SPEAKER] = [0, 1];
    const [ADDED, REMOVED] = [0, 1];
    const { execFileSync } = require('node:child_process');
    const seen = [];
    kovoip.registerAVDeviceChangedCallback((type, kind, id) => {
      seen.push([type, kind, id]);
      if (id !== 'headset') return;
      if (kind === ADDED) {
        kovoip.selectAudio('microphone', 'headset', (isChosen) => {
          assert.strictEqual(isChosen, 1);
          kovoip.getAVDevices((devices) => {
            assert.deepStrictEqual(devices.find(({ uid }) => uid === 'headset'), {
              name: 'Kopfhörer耳机', uid: 'headset', connected: true, deviceType: SPEAKER, isDefault: 0, isSelected: 1,
            });
            execFileSync('pactl', ['unload-module', headset]);
          });
        });
      } else if (kind === REMOVED) {
        kovoip.cleanup();
      }
    });
    kovoip.init(SELF);
    let headset;
    kovoip.getAVDevices((devices) => {
      assert.deepStrictEqual(devices.map(({ uid, isSelected }) => [uid, isSelected]), [['microphone', 1], ['room', 1]]);
      const module = 'module-null-sink sink_name=headset sink_properties=device.description=Kopfhörer耳机';
      headset = execFileSync('pactl', ['load-module', ...module.split(' ')], { encoding: 'utf8' }).trim();
    });
    process.on('exit', () => {
      assert.deepStrictEqual(seen.slice(0, 3), [[MICROPHONE, ADDED, 'microphone'], [SPEAKER, ADDED, 'room'], [SPEAKER, ADDED, 'headset']]);
    });
  });
});

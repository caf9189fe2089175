'use strict';

const { test, before, after } = require('node:test');
const { SoundServer } = require('../../testing/service/sound_server.js');
const { runInHost } = require('./host');

const server = new SoundServer();
Object.assign(process.env, server.environment);  // for the hosts

before(() => server.start('module-null-sink sink_name=room norewinds=1',
  'module-remap-source source_name=microphone master=room.monitor'));
after(() => server.end());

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

test('each start of the engine tells of the devices that are there, once', () => {
  runInHost(() => {
    const start = (next) => {
      const seen = [];
      kovoip.registerAVDeviceChangedCallback((...change) => seen.push(change));
      kovoip.init(SELF);
      kovoip.init(SELF);
      kovoip.getAVDevices(() => setImmediate(() => {
        assert.deepStrictEqual(seen, [[0, 0, 'microphone'], [1, 0, 'room']]);
        kovoip.cleanup();
        next();
      }));
    };
    start(() => {
      kovoip.init(SELF);  // nobody wants to know
      kovoip.cleanup();
      start(() => {});
    });
  });
});

test('without a microphone there is still a choice of speakers', () => {
  server.control('unload-module', 'module-remap-source');
  server.control('load-module', 'module-null-sink', 'sink_name=headphones');
  runInHost(() => {
    kovoip.init(SELF);
    const results = [];
    for (const ids of [['', 'headphones'], ['', ''], ['nothing', 'room']])
      kovoip.selectAudio(...ids, (isChosen) => results.push(isChosen));
    kovoip.getAVDevices((devices) => {
      assert.deepStrictEqual(results, [1, 0, 0]);
      assert.strictEqual(devices.find(({ isSelected }) => isSelected).uid, 'headphones');
      kovoip.cleanup();
    });
  });
});

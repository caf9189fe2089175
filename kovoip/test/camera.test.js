'use strict';

const { test } = require('node:test');

const { runInHost } = require('./host');

test('the own camera fills the buffer for the preview', () => {
  runInHost(() => {
    const header = new Int32Array(5);
    const data = new Uint8Array(640 * 480 * 3 / 2);
    kovoip.init(SELF);
    kovoip.registerEventCallback(() => {});
    kovoip.registerSignalingXmppCallback(() => {});
    kovoip.registerVideoPreviewBuffer(data, new Uint8Array(header.buffer));
    kovoip.getAVDevices((devices) => {
      assert.deepStrictEqual(devices.filter(({ deviceType }) => deviceType === 2), [
        { name: 'Kamera für Tests', uid: 'camera', connected: true, deviceType: 2, isDefault: 1, isSelected: 1 },
      ]);
      kovoip.startCall(['2002@user.example'], [['2002.0:0@user.example']], 'C1', true, new Uint8Array(0));
    });

    let pictures = 0;
    const looking = setInterval(() => {
      if (header[0] === 0) return;
      assert.deepStrictEqual([...header], [1, data.length, 640, 480, 1]);
      assert.notStrictEqual(data[0], 16, 'it is black');
      header[0] = 0;
      if (++pictures < 3) return;
      clearInterval(looking);
      kovoip.end(true, () => kovoip.cleanup());
    }, 10);
  });
});

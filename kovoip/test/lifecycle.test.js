'use strict';

const { test } = require('node:test');
const { runInHost } = require('./host');

test('operations run in the order of their calls', () => {
  runInHost(() => {
    const sent = [];
    kovoip.init(SELF);
    kovoip.registerSignalingXmppCallback((id, target, stanza) => sent.push(`${stanza[0]} ${id}`));
    const expected = [];
    for (let i = 0; i < 50; i++) {
      call(`C${i}`);
      kovoip.end(true);
      expected.push(`offer C${i}`, `terminate C${i}`);
    }
    kovoip.end(true, () =>
      setImmediate(() => {
        assert.deepStrictEqual(sent, expected);
        kovoip.cleanup();
      }),
    );
  });
});

test('without init, and after cleanup, operations are dropped', () => {
  runInHost(() => {
    const never = () => assert.fail('a dropped operation has no result');
    kovoip.setScreenSize(1, 1, never);
    kovoip.cleanup();
    kovoip.init(SELF);
    let results = 0;
    kovoip.setScreenSize(1, 1, () => results++);
    kovoip.cleanup();
    kovoip.setScreenSize(1, 1, never);
    kovoip.cleanup();
    process.on('exit', () => assert.strictEqual(results, 1));
  });
});

test('cleanup and init in one turn lose and double nothing that is on its way', () => {
  runInHost(() => {
    const ROUNDS = 20;
    const busy = (ms) => {
      for (const end = Date.now() + ms; Date.now() < end; );
    };
    const seen = [];
    const start = () => {
      kovoip.init(SELF);
      kovoip.registerEventCallback((event, payload) => event === 16 && seen.push(`state ${payload.call_state}`));
      kovoip.registerSignalingXmppCallback((id, target, stanza) => seen.push(stanza[0]));
    };
    const round = (i) => {
      if (i === ROUNDS) return kovoip.cleanup();
      call(`C${i}`);
      kovoip.end(true);
      busy(i % 5 === 0 ? 200 : i % 3);
      kovoip.cleanup();
      start();
      setImmediate(() => {
        assert.deepStrictEqual(seen.splice(0).sort(), ['offer', 'state 0', 'state 1', 'terminate'], `round ${i}`);
        round(i + 1);
      });
    };
    start();
    round(0);
  });
});

test('who closes the application in a call is told all of it first, whatever his callbacks do', () => {
  runInHost(() => {
    const seen = [];
    let thrown = 0;
    process.on('uncaughtException', () => thrown++);
    const note = (what) => {
      seen.push(what);
      kovoip.cleanup();
      kovoip.end(true);
      throw new Error('mine');
    };
    kovoip.init(SELF);
    kovoip.registerEventCallback((event) => note(event));
    kovoip.registerSignalingXmppCallback((id, target, [tag]) => note(tag));
    call('C1');
    kovoip.cleanup();
    assert.deepStrictEqual(seen.slice(0, 6), ['offer', 'terminate', 16, 1, 71, 38]);
    assert.strictEqual(thrown, seen.length);
  });
});

test('the engine can be started anew while it cleans up', () => {
  runInHost(() => {
    const ENDING = 38;
    kovoip.init(SELF);
    kovoip.registerSignalingXmppCallback(() => {});
    kovoip.registerEventCallback((event) => event === ENDING && kovoip.init(SELF));
    call('C1');
    kovoip.cleanup();
    kovoip.registerEventCallback(() => {});
    let results = 0;
    kovoip.setScreenSize(1, 1, () => {
      results++;
      kovoip.cleanup();
    });
    process.on('exit', () => assert.strictEqual(results, 1));
  });
});

test('a call ends when its window is loaded anew, and the next window tells the other side', () => {
  runInHost(() => {
    const { show } = require(require('path').join(process.env.KOVOIP, '../../test/window.node'));
    show(`
      const kovoip = require('module').createRequire('/')(process.env.KOVOIP);
      const tooLate = () => { throw new Error('this window is gone'); };
      kovoip.registerEventCallback(tooLate);
      kovoip.registerSignalingXmppCallback(tooLate);
      kovoip.init('2001.0:0@user.example');
      kovoip.startCall(['2002@user.example'], [['2002.0:0@user.example']], 'C1', true, new Uint8Array(0));
      kovoip.setScreenSize(1, 1, tooLate);
    `);
    const seen = [];
    kovoip.registerSignalingXmppCallback((id, target, [tag]) => {
      if (seen.push(tag) === 2) kovoip.cleanup();
    });
    kovoip.init(SELF);
    process.on('exit', () => assert.deepStrictEqual(seen, ['offer', 'terminate']));
  });
});

test('a callback that throws costs nobody else anything', () => {
  runInHost(() => {
    const seen = [];
    let thrown = 0;
    process.on('uncaughtException', (error) => {
      if (error.message !== 'mine') throw error;
      thrown++;
    });
    const note = (text) => {
      seen.push(text);
      throw new Error('mine');
    };
    kovoip.init(SELF);
    kovoip.registerEventCallback((event) => note(event));
    kovoip.registerSignalingXmppCallback((id, target, stanza) => note(stanza[0]));
    call('C1');
    for (let i = 0; i < 5; i++) kovoip.setScreenSize(1, 1, (status) => note(`status ${status}`));
    kovoip.end(true, () => setImmediate(() => kovoip.cleanup()));
    process.on('exit', () => {
      assert.strictEqual(thrown, seen.length);
      assert.strictEqual(seen.filter((text) => text === 'status 0').length, 5);
      for (const text of ['offer', 'terminate', 1, 38]) assert.ok(seen.includes(text), `${text} in ${seen}`);
    });
  });
});

for (const [name, script, status] of [
  ['while a call runs', () => process.exit(7), 7],
  ['from an event', () => kovoip.registerEventCallback(() => process.exit(7)), 7],
  ['from a stanza', () => kovoip.registerSignalingXmppCallback(() => process.exit(7)), 7],
  ['from a result', () => kovoip.setScreenSize(1, 1, () => process.exit(7)), 7],
  ['because a callback throws', () => kovoip.registerEventCallback(() => assert.fail()), 1],
])
  test(`the host may end ${name}`, () => {
    runInHost(`() => {
      kovoip.init(SELF);
      kovoip.registerEventCallback(() => {});
      kovoip.registerSignalingXmppCallback(() => {});
      call('C1');
      (${script})();
    }`, status);
  });

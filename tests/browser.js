// What the page of Browser.h can do: one peer connection that whistles and shows a colour, and tells
const sleep = seconds => new Promise(done => setTimeout(done, 1000 * seconds));
// what it hears and sees.

let pc;
const heard = {}, seen = {};

function open(policy) {
    if (pc) pc.close();
    for (const kind of [heard, seen]) for (const mid in kind) delete kind[mid];
    pc = new RTCPeerConnection(policy ? {bundlePolicy: policy} : {});
    pc.ontrack = ({track, transceiver}) =>
        track.kind == 'audio' ? listen(transceiver.receiver.track) : watch(transceiver.receiver.track);
    return 'open';
}

const sound = new AudioContext();
const tone = new OscillatorNode(sound);
const microphone = sound.createMediaStreamDestination();
tone.connect(microphone);
tone.start();
const whistle = () => (pc.addTrack(microphone.stream.getTracks()[0], microphone.stream), 'whistles');

let colour = 'red';
const canvas = Object.assign(document.createElement('canvas'), {width: 320, height: 240});
const painter = canvas.getContext('2d');
setInterval(() => {
    painter.fillStyle = colour;
    painter.fillRect(0, 0, 320, 240);
    painter.fillStyle = 'hsl(' + Math.random() * 360 + ',50%,50%)';  // else there is nothing new
    painter.fillRect(0, 0, 8, 8);
}, 50);
const camera = canvas.captureStream(20);
const show = () => (pc.addTrack(camera.getTracks()[0], camera), 'shows');

function change(hertz, newColour) {
    tone.frequency.value = hertz;
    colour = newColour;
}

// A text for the phone, with all candidates; or at once, and they never follow.
async function describe(later) {
    await pc.setLocalDescription();
    const mark = /^a=candidate/m;
    for (let i = 0; !later && i < 100; ++i) {
        const isThere = pc.iceGatheringState == 'complete' && mark.test(pc.localDescription.sdp);
        if (isThere) break;
        await new Promise(done => setTimeout(done, 20));
    }
    return later ? pc.localDescription.sdp.replace(/^a=candidate.*\r\n/gm, '')
                 : pc.localDescription.sdp;
}
const take = async (type, sdp) => (await pc.setRemoteDescription({type, sdp}), 'taken');

function listen(track) {
    const stream = new MediaStream([track]);
    const speaker = new Audio();  // without one, chromium's analyser gets silence
    speaker.srcObject = stream;
    speaker.play();
    const ear = sound.createAnalyser();
    ear.fftSize = 8192;
    sound.createMediaStreamSource(stream).connect(ear);
    heard.ear = ear;
}
function hears() {
    if (!heard.ear) return 'nothing';
    const levels = new Float32Array(heard.ear.frequencyBinCount);
    heard.ear.getFloatFrequencyData(levels);
    const peak = levels.indexOf(Math.max(...levels));
    return levels[peak] < -60 ? 'nothing'
        : Math.round(peak * sound.sampleRate / heard.ear.fftSize / 10) * 10 + ' Hz';
}

function watch(track) {
    seen.video = Object.assign(document.createElement('video'), {muted: true, autoplay: true});
    seen.video.srcObject = new MediaStream([track]);
    seen.video.play().catch(() => {});
}
const frames = () => seen.video ? seen.video.getVideoPlaybackQuality().totalVideoFrames : 0;
function sees() {
    if (!seen.video || !seen.video.videoWidth) return 'nothing';
    const canvas = Object.assign(document.createElement('canvas'), {width: 9, height: 9});
    const painter = canvas.getContext('2d');
    painter.drawImage(seen.video, 0, 0, 9, 9);
    const [red, green, blue] = painter.getImageData(4, 4, 1, 1).data.map(value => value > 128);
    return red && !green && !blue ? 'red' : green && !red && !blue ? 'green'
        : blue && !red && !green ? 'blue' : 'something';
}

async function answer(question) {
    try {
        return String(await eval(question));
    } catch (error) {
        return 'Error: ' + error;
    }
}
(async () => {
    // What was under way when the address changed never ends.
    const ask = (path, options) => fetch(path, {signal: AbortSignal.timeout(2000), ...options});
    for (let last, text;;) {
        try {
            const question = await (await ask('/question')).text();
            if (!question) continue;
            const number = parseInt(question);
            if (number != last) text = await answer(question.slice(question.indexOf(' ')));
            last = number;
            await ask('/answer', {method: 'POST', body: text});
        } catch (error) {
            await new Promise(done => setTimeout(done, 50));
        }
    }
})();

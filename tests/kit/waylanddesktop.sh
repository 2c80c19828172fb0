#!/usr/bin/env bash
# waylanddesktop.sh FOLDER COMMAND…   runs a command inside a Wayland desktop of its own; waylanddesktop.h tells what is
# there. In the empty folder are its sockets and logs, and the files by which it is steered.
set -u
folder=$1 config=$1/config
shift
mkdir -p "$folder"/{log,run,services} "$config"/{sway,xdg-desktop-portal{,-wlr},wireplumber/{main,bluetooth}.lua.d}
chmod 700 "$folder/run"

started=()
end() {
  trap '' INT TERM HUP
  for ((i = ${#started[@]} - 1; i >= 0; --i)); do kill "${started[i]}" 2>/dev/null; done
  wait
}
trap end EXIT
trap 'exit 143' INT TERM HUP
run() {  # NAME COMMAND…
  local name=$1
  shift
  setpriv --pdeathsig TERM "$@" >"$folder/log/$name" 2>&1 </dev/null &  # it ends also when this script is killed
  started+=($!)
  echo $! >"$folder/$name.pid"
}
await() {  # a condition, for at most a minute
  for ((i = 0; i < 2400; ++i)); do eval "$1" >/dev/null 2>&1 && return; sleep 0.025; done
  echo "This has not come true: $1" >&2
  tail -n 5 "$folder"/log/* >&2
  exit 125
}
has_service() { dbus-send --session --print-reply --dest=org.freedesktop.DBus / org.freedesktop.DBus.GetNameOwner "string:$1"; }

unset DISPLAY WAYLAND_DISPLAY SWAYSOCK PIPEWIRE_REMOTE
export XDG_RUNTIME_DIR=$folder/run XDG_CONFIG_HOME=$config XDG_DATA_HOME=$folder/data XDG_STATE_HOME=$folder/state \
  XDG_CACHE_HOME=$folder/cache XDG_SESSION_TYPE=wayland XDG_CURRENT_DESKTOP=sway \
  DBUS_SESSION_BUS_ADDRESS=unix:path=$folder/run/bus

# No service is started by its name unless a test asks for it: each is started below, and ended.
cat >"$config/bus.conf" <<BUS
<busconfig>
  <type>session</type>
  <listen>$DBUS_SESSION_BUS_ADDRESS</listen>
  <auth>EXTERNAL</auth>
  <servicedir>$folder/services</servicedir>
  <policy context="default"><allow send_destination="*" eavesdrop="true"/><allow eavesdrop="true"/><allow own="*"/></policy>
</busconfig>
BUS
cat >"$config/sway/config" <<SWAY
xwayland $([ -n "${DESKTOP_XWAYLAND:-}" ] && echo enable || echo disable)
default_border none
output * mode 1280x720
output * bg #204060 solid_color
for_window [app_id="known"] floating enable, resize set 640 360, move absolute position 320 180
exec env | grep -E "^(WAYLAND_DISPLAY|SWAYSOCK|DISPLAY)=" > $folder/names && touch $folder/names.complete
SWAY
printf '#!/bin/sh\necho >>%s/questions\ncat %s/choice\n' "$folder" "$folder" >"$folder/choose"
printf '[screencast]\nchooser_type=simple\nchooser_cmd=sh %s/choose\n' "$folder" >"$config/xdg-desktop-portal-wlr/config"
printf '[preferred]\ndefault=wlr\n' >"$config/xdg-desktop-portal/portals.conf"  # for portals newer than Debian 12's
printf '%s_monitor.enabled = false\n' alsa v4l2 libcamera >"$config/wireplumber/main.lua.d/80-no-devices.lua"
echo 'bluez_monitor.enabled = false' >"$config/wireplumber/bluetooth.lua.d/80-no-devices.lua"
# The same from 0.5 on.
mkdir "$config/wireplumber/wireplumber.conf.d"
echo 'wireplumber.profiles = {
  main = { hardware.audio = disabled, hardware.bluetooth = disabled, hardware.video-capture = disabled }
}' >"$config/wireplumber/wireplumber.conf.d/80-no-devices.conf"
echo HEADLESS-1 >"$folder/choice"
: >"$folder/questions"

run dbus dbus-daemon --nofork --config-file="$config/bus.conf"
run pipewire pipewire
# Sway refuses to run as somebody who can become root. Xwayland, which it starts, insists on both calls.
cc -shared -fPIC -o "$folder/user.so" -x c - <<'C' || exit 125
#include <stdlib.h>
int setuid(unsigned user) { return -1; }
int setgid(unsigned group) { return -1; }
__attribute__((constructor)) static void keepFromChildren(void) { unsetenv("LD_PRELOAD"); }
C
export WLR_BACKENDS=headless WLR_RENDERER=pixman WLR_LIBINPUT_NO_DEVICES=1
run sway env "LD_PRELOAD=$folder/user.so" sway
await '[ -e $folder/names.complete ]'
while IFS= read -r name; do export "${name?}"; done <"$folder/names"

# The portal's back end gives pictures only when something changes, even the first of a capture. So a dot blinks.
cat >"$folder/window" <<WINDOW
printf '\033[?25l\n Known picture\033]2;Known window\007'
for ((i = 0; ; ++i)); do
  [ -e "$folder/still" ] || { ((i % 2)) && printf '\033[6;2H ' || printf '\033[6;2H.'; }
  read -rt 0.1
done
WINDOW
run foot foot --app-id=known --override=colors.background=f0a020 --override=colors.foreground=000000 \
  --font=monospace:size=32 bash "$folder/window"

# This back end (0.7) demands that the compositor offer DMA-BUFs, which takes a graphics card, even where it then uses
# shared memory. So it hears of one at each capture; without a list of modifiers it won't try to use it.
cc -shared -fPIC -o "$folder/offer.so" -x c - <<'C' || exit 125
#define _GNU_SOURCE
#include <dlfcn.h>
#include <string.h>
const char *wl_proxy_get_class(void *proxy);
int wl_proxy_add_listener(void *proxy, void (**events)(), void *data) {
  int (*next)(void *, void (**)(), void *) = dlsym(RTLD_NEXT, "wl_proxy_add_listener");
  int result = next(proxy, events, data);
  if (!strcmp(wl_proxy_get_class(proxy), "zwlr_screencopy_frame_v1"))
    events[5](data, proxy, 0x34325258 /* XR24 */, 1, 1);  // linux_dmabuf
  return result;
}
C
await '[ -S $XDG_RUNTIME_DIR/pipewire-0 ] && [ -S $XDG_RUNTIME_DIR/bus ]'
run wireplumber wireplumber
run permissions /usr/libexec/xdg-permission-store
LD_PRELOAD=$folder/offer.so run portal-backend /usr/libexec/xdg-desktop-portal-wlr -l INFO
await 'has_service org.freedesktop.impl.portal.desktop.wlr'
run portal /usr/libexec/xdg-desktop-portal  # looks for its back ends once, when it starts
await 'has_service org.freedesktop.portal.Desktop'
await 'swaymsg -t get_tree | grep -q "\"Known window\""'

"$@" <&0 &
started+=($!)
wait $!

// How much of the processor an application leaves to a meeting.
#pragma once

enum class DarodTradeOffProfile { High, Medium, Low, LowAlt };
